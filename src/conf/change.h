#pragma once
#include <conf/file.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace conf {

/// One change of a file through a set, which holds the write lock and begins with the file as it is now. What would be
/// written is read first: nothing but the record may have become different, and it must have the wanted values.
class Change {
 public:
  explicit Change(ConfDataSet& set);

  void Post(const std::string& after);
  void PostBefore(ConfDataSet& other);
  void Insert(const std::string& text);
  void Delete();

 private:
  enum What { Changed, Added, Removed };
  struct Splice {
    size_t begin, end;
    std::string text;
  };
  using Splices = std::vector<Splice>;
  using Quoted = std::vector<bool>;  // which fields get quotes, or lose those that they have

  static std::string Apply(const std::string& text, const Splices& splices);
  std::string Fill(const std::string& text, const Quoted& quoted) const;
  std::string Line(const dd::Field& field, const Quoted& quoted) const;
  Splices Rewrite(const Record& record, const Quoted& quoted) const;

  size_t PlaceAfter(const std::string& key) const;
  size_t FirstRecord() const;
  bool Add(size_t place, const std::function<std::string(const Quoted&)>& text);
  bool Write(What what, size_t index, const std::function<Splices(const Quoted&)>& edit);
  const Records* FindList(const Document& next, What what, size_t index) const;
  void Require(bool good) const;

  ConfDataSet& set_;
  ConfDataSet& root_;
  const std::shared_ptr<File> file_;
  const WriteLock lock_;
  const std::shared_ptr<const Document> now_;
  std::vector<size_t> refused_;
};

}  // namespace conf
