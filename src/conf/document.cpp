/*
 * Builds a document from a text, either by reading all of it or by reusing an earlier version. In
 * the second case the records before the difference are copied, reading goes on from the last stop
 * that the difference can't have touched, and it ends at a stop known from the old text. The
 * records behind that are copied and moved by the growth in length.
 */
#include <conf/document.h>

#include <algorithm>
#include <cstring>

namespace conf {
namespace {

// A binary search, which needs the list in order of begin.
Records::const_iterator FirstFrom(const Records& list, size_t position) {
  return std::partition_point(list.begin(), list.end(), [&](const Record& record) { return record.begin < position; });
}

}  // namespace

void Move(Record& record, std::ptrdiff_t distance) {
  if (!distance) return;
  for (size_t* place : {&record.begin, &record.end, &record.insert}) *place += distance;
  if (record.slaves().empty()) return;
  // The content is shared with other versions of the file, so nested records are moved in a copy.
  // A record without any goes on sharing its content.
  const auto content = std::make_shared<Record::Content>(*record.content);
  for (Records& list : content->slaves) {
    for (Record& slave : list) Move(slave, distance);
  }
  record.content = content;
}

std::pair<size_t, size_t> SameEnds(const std::string& a, const std::string& b) {
  constexpr size_t Block = 256;  // compared at once, which is many times faster
  const size_t shorter = std::min(a.size(), b.size());
  size_t head = 0, tail = 0;
  for (const size_t step : {Block, size_t(1)}) {
    while (head + step <= shorter && !memcmp(&a[head], &b[head], step)) head += step;
  }
  for (const size_t step : {Block, size_t(1)}) {
    // Counting head in keeps the two ends from overlapping: for "aa" and "aaa" the head is 2 and
    // the tail 0.
    while (head + tail + step <= shorter && !memcmp(&a[a.size() - tail - step], &b[b.size() - tail - step], step))
      tail += step;
  }
  return {head, tail};
}

Document::Document(std::shared_ptr<const Format> known, std::string content)
    : format(std::move(known)), text(std::move(content)), records(format->kinds.size()) {
  Read([](const Stop&) { return false; });
}

Document::Document(const Document& before, std::string content)
    : format(before.format), text(std::move(content)), records(format->kinds.size()) {
  const std::pair<size_t, size_t> same = SameEnds(before.text, text);
  const std::ptrdiff_t growth = std::ssize(text) - std::ssize(before.text);

  // What was read without a look at the difference stays.
  const std::vector<Stop>& stops = before.stops_;
  auto old =
      std::partition_point(stops.begin(), stops.end(), [&](const Stop& stop) { return stop.seen <= same.first; });
  stops_.reserve(stops.size() + 1);
  stops_.assign(stops.begin(), old);
  for (size_t kind = 0; kind < records.size(); ++kind) {
    const Records& list = before.records[kind];
    records[kind].reserve(list.size() + 1);
    // There is a last stop in any case, since the first one has seen 0.
    records[kind].assign(list.begin(), FirstFrom(list, stops_.back().position));
  }

  // Behind it, from a stop that both texts have, they read the same.
  bool met = false;
  Read([&](const Stop& stop) {
    if (stop.position < text.size() - same.second) return false;
    while (old != stops.end() && old->position + growth < stop.position) ++old;
    // If 100 characters became 110 with the last 40 the same, stops before 70 don't count, and one
    // at 80 meets the old one at 70. The depth must agree too, or the same text would stand in
    // other sections.
    return met = old != stops.end() && old->position + growth == stop.position && old->depth == stop.depth;
  });
  // Reading went on to the end, so there is nothing left to take over.
  if (!met) return;
  for (size_t kind = 0; kind < records.size(); ++kind) {
    const Records& list = before.records[kind];
    for (auto record = FirstFrom(list, old->position); record != list.end(); ++record)
      Move(records[kind].emplace_back(*record), growth);
  }
  // The maximum keeps seen from falling, which the search among the stops needs when the next
  // version is built.
  while (++old != stops.end())
    stops_.push_back({old->position + growth, std::max(stops_.back().seen, old->seen + growth), old->depth});
}

}  // namespace conf
