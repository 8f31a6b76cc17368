/*
 * Keeps identities and makes login sessions of them on demand. Copies of an Authen share one Data;
 * the first call of id() gives it a random key, enters it in the store and, when its user has too
 * many sessions, drops the one unused for longest. The parent links lead from an assumed user back
 * to the one who logged in, and real() and the address ranges are read from that end. Facts have a
 * lock of their own, apart from the store's lock, under which sessions are entered and looked up.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotest.h>
#include <tvoapi/auth/store.h>
#include <tvoapi/userconf.h>

#include <algorithm>
#include <ctime>
#include <mutex>

namespace tvo_api {

using security::logger;

namespace {

const Authen::Data& Root(const Authen::Data& data) {
  const Authen::Data* root = &data;
  while (root->parent) root = root->parent.get();
  return *root;
}

// All sessions are saved together at each login, so what one user can make of them is bounded.
constexpr size_t MostSessions = 200;
constexpr size_t ShortValue = 256;
constexpr size_t MostStored = 16 << 10;

/// The session that has to go when the newest one is one too many of whoever has logged in: his least recently used.
std::string SpareSession(const security::Sessions& sessions, const Authen::Data& newest) {
  const Authen::Data* oldest = nullptr;
  size_t count = 0;
  for (const auto& [id, session] : sessions) {
    // Sessions in which he acts as somebody else count too, since they are compared by who logged
    // in. The newest is left out so that it can't be chosen itself.
    if (session.get() == &newest || Root(*session).name != Root(newest).name) continue;
    ++count;
    if (!oldest || session->last_used < oldest->last_used) oldest = session.get();
  }
  // With 200 others the newest would be number 201, so one goes and 200 remain. At that count an
  // oldest one has surely been found.
  return count >= MostSessions ? oldest->id : std::string();
}

bool HasRoom(const Authen::Data& session, const std::string& name, const std::string& value) {
  if (value.size() <= ShortValue) return true;
  size_t size = value.size();
  // The value about to be replaced isn't counted. With 16200 bytes in other facts, a value of 300
  // makes 16500, more than the 16384 allowed, and is refused; one of 256 or less is taken without
  // counting.
  for (const auto& [other, stored] : session.ext.All()) size += other == name ? 0 : stored.size();
  return size <= MostStored;
}

}  // namespace

std::string Facts::Get(const std::string& name) const {
  const std::shared_lock guard(lock_);
  const auto fact = all_.find(name);
  return fact == all_.end() ? std::string() : fact->second;
}
bool Facts::Has(const std::string& name) const {
  const std::shared_lock guard(lock_);
  return all_.contains(name);
}
void Facts::Set(const std::string& name, const std::string& value) {
  const std::unique_lock guard(lock_);
  all_[name] = value;
}
void Facts::Erase(const std::string& name) {
  const std::unique_lock guard(lock_);
  all_.erase(name);
}
Facts& Facts::operator=(const Facts& other) {
  // Copied under the other's lock before this one's is taken. The two are never held together, so
  // two objects assigned to each other at the same time can't block, and assigning one to itself
  // works.
  StringMap all = other.All();
  const std::unique_lock guard(lock_);
  all_.swap(all);
  return *this;
}
StringMap Facts::All() const {
  const std::shared_lock guard(lock_);
  return all_;
}

void security::SetAllowedRanges(Data& session, const std::string& lines) {
  session.allowed_ranges.clear();
  for (const auto& range : str::Split<StringVector>(lines, "\n")) session.allowed_ranges.emplace_back(range);
}

Authen::Authen() : data_(std::make_shared<Data>()) {}

Authen::Authen(const std::shared_ptr<Data>& data) : data_(data) {
  axo_err::Assert(data != nullptr, "Bad data");
}

Authen& Authen::operator=(const Authen& other) {
  data_ = other.data_;
  return *this;
}

Authen::~Authen() {
  if (data_->id.empty()) return;
  try {
    AuthenPrivate::Get().Touch(data_);
  } catch (const std::exception& e) {
    AXO_LOG(logger, ERROR, "Error in ~Authen() %s", e.what());
  } catch (...) {  // a fault in a hook must not end the process
    AXO_LOG(logger, ERROR, "Error in ~Authen() %s", "a fault of the program");
  }
}

Authen Nobody() {
  return Authen();
}

std::string Authen::id() const {
  if (has_id()) return data_->id;
  auto& store = AuthenPrivate::Get();
  std::string spare;
  {
    // Another thread may have made the session since has_id was asked, so generate_id looks again
    // under the lock. The spare one is dropped after the lock is released, as Drop is called
    // without it elsewhere too.
    axo_thread::LockWrite guard(store.lock);
    data_->generate_id(data_);
    spare = SpareSession(store.sessions, *data_);
  }
  if (!spare.empty()) store.Drop([&spare](const std::string& id, const Data&) { return id == spare; });
  return data_->id;
}

void Authen::Data::generate_id(const std::shared_ptr<Data>& self) {
  if (!id.empty() || method.empty()) return;
  auto& store = AuthenPrivate::Get();
  store.Load();
  if (store.HasEnded(*this)) throw security::Fail("badid");  // his password was changed after it had been looked at
  // Whose limits hold must be known after a restart, too.
  if (parent) {
    // The parent needs its id first, because "prev_id" is taken from it. This goes up the whole
    // chain.
    parent->generate_id(parent);
    if (!parent->id.empty()) {
      if (!store.sessions.contains(parent->id)) throw security::Fail("badid");  // it has ended meanwhile
      ext.Set("prev_id", parent->id);
    }
  }
  std::string candidate;
  do {
    // 12 random bytes give 24 hex digits. If the id is taken, try_emplace enters nothing and
    // another one is drawn.
    candidate = str::hex::Encode(str::Random(12));
  } while (!store.sessions.try_emplace(candidate, self).second);
  id = candidate;
  AXO_DEBUG(logger, "New session id '%s'", security::Shown(id).c_str());
  ext.Set("revision", "0");
  ext.Set("notify_revision", "0");
  ext.Set("session", id);
  atime = last_used = time(nullptr);
  if (!store.secure_ip && !user_cf::FindOption(name, "SecureSessionIp") && real(security::KeepsAddress).empty()) {
    // The session isn't bound to its address, but it may be to the addresses that the user has allowed.
    ext.Set("insecure_ip", "yes");
    std::string address = ip;
    if (const auto ranges = user_cf::GetAccessIps(name); test::Ip(address) && !ranges.empty()) {
      security::SetAllowedRanges(*this, str::Join(ranges, "\n"));
      std::string lines;
      // Written from the parsed ranges, one to a line; a range of a single address becomes just
      // that address.
      for (const auto& range : allowed_ranges) {
        const std::string first = range.first.Str(), last = range.last.Str();
        str::inpl::Append(lines, first == last ? first : first + "-" + last, "\n");
      }
      ext.Set("allowed_ip_ranges", lines);
    }
  }
  // Comes after all facts are set, so the session is handed over complete.
  store.Add(self);
}

std::string Authen::Data::real(const std::string& name) const {
  return Root(*this).ext.Get(name);
}

std::string Authen::ext(const std::string& name) const {
  return data_->ext.Get(name);
}

std::string Authen::real(const std::string& name) const {
  return data_->real(name);
}

std::string Authen::displayname() const {
  const std::string shown = ext("displayname");
  return shown == name() ? shown : shown + "(" + name() + ")";
}

void Authen::set_name(const std::string& name) {
  // Kept twice, as a field and as a fact, because real("name") reads the facts. The same holds for
  // the level.
  data_->name = name;
  data_->ext.Set("name", name);
}

void Authen::set_level(int level) {
  data_->level = level;
  data_->ext.Set("level", str::Str(level));
}

void Authen::set_ext(const std::string& name, const std::string& value) {
  if (name == "prev_id") {
    AXO_DEBUG(logger, "Save parent for '%s'", security::Shown(data_->id).c_str());
    auto& store = AuthenPrivate::Get();
    axo_thread::LockWrite guard(store.lock);
    const auto parent = store.sessions.find(value);
    // A session that were its own parent would make Root run forever. For that, and for an unknown
    // id, neither the link nor the fact is set.
    if (parent == store.sessions.end() || parent->second == data_) {
      AXO_LOG(logger, WARNING, "Session with id '%s' not found", security::Shown(value).c_str());
      return;
    }
    data_->parent = parent->second;
  }
  data_->ext.Set(name, HasRoom(*data_, name, value) ? value : "");
}

void Authen::set_parent(const Authen& parent) {
  data_->parent = parent.data_;
  // When the parent has a session, this identity gets one at once, and with it the "prev_id" that
  // keeps the link.
  if (parent.has_id()) id();
}

bool Authen::has_allowed_ip_ranges() const {
  return !Root(*data_).allowed_ranges.empty();
}

bool Authen::is_allowed_ip_range(const std::string& ip) const {
  const axo_net::Ip address(ip);
  const auto& ranges = Root(*data_).allowed_ranges;
  // False when there are no ranges at all, so has_allowed_ip_ranges has to be asked as well.
  return std::any_of(ranges.begin(), ranges.end(), [&](const auto& range) { return range.Has(address); });
}

Authen Authen::Clone() const {
  // Copied field by field, since atomic members can't be copied as a whole. The id stays empty and
  // the fact "session" is erased, for both belong to the original; the parent is shared.
  const auto copy = std::make_shared<Data>();
  copy->level = data_->level;
  copy->atime = data_->atime.load();
  copy->last_used = data_->last_used.load();
  copy->method = data_->method;
  copy->ip = data_->ip;
  copy->name = data_->name;
  copy->short_ses = data_->short_ses;
  copy->ext = data_->ext;
  copy->ext.Erase("session");
  copy->allowed_ranges = data_->allowed_ranges;
  copy->parent = data_->parent;
  return Authen(copy);
}

void Authen::Drop() {
  if (!has_id()) return;
  AXO_DEBUG(logger, "Drop session id '%s'", security::Shown(data_->id).c_str());
  AuthenPrivate::Get().Drop([&](const std::string& id, const Data&) { return id == data_->id; });
}

}  // namespace tvo_api
