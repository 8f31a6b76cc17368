#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <tvoapi/action.h>
#include <tvoapi/auth/store.h>
#include <tvoapi/connection.h>
#include <tvoapi/session.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include <ctime>
#include <list>
#include <map>
#include <memory>

namespace tvo_api {
namespace {

axo_log::Module logger("core_module", "core");

constexpr int DropAfter = 600;  // seconds without a word from anybody

std::string ParamText(const axo_xml::XmlNode& node) {
  const auto param = node.FindNode("param");
  return param ? param.Str() : std::string();
}

}  // namespace

/// What the client of a long request is told. The registry's lock guards it: other requests read it, or report to it.
class Session::ProgressStatus {
 public:
  /// A step that is done without anybody saying so.
  struct Step {
    Step(int64_t weight, const std::string& message, const std::string& parameter)
        : steps(weight), msg(message), param(parameter) {}
    virtual ~Step() = default;
    /// How much of its weight is done, and since when.
    virtual std::pair<int64_t, time_t> done() { return {steps, time(nullptr)}; }
    virtual std::string type() const { return "message"; }
    virtual void Save(const axo_xml::XmlNode& node) const {
      node.SetProp("type", type());
      if (steps) node.SetProp("steps", str::Str(steps));
      node.SetNotEmptyProp("msg", msg);
      if (!param.empty()) node.AppendChild("param", param);
    }

    int64_t steps;
    std::string msg;
    std::string param;
  };

  /// Another process serves the panel now.
  struct RestartStep : Step {
    RestartStep(int64_t weight, const std::string& message, const std::string& parameter, int process)
        : Step(weight, message, parameter), pid(process) {}
    std::pair<int64_t, time_t> done() override { return {axo_proc::Id() == pid ? 0 : steps, time(nullptr)}; }
    std::string type() const override { return "restart"; }
    void Save(const axo_xml::XmlNode& node) const override {
      Step::Save(node);
      node.SetProp("pid", str::Str(pid));
    }

    int pid;
  };

  /// A file has reached its size.
  struct FileStep : Step {
    FileStep(int64_t weight, const std::string& message, const std::string& parameter, const std::string& file,
             int64_t bytes)
        : Step(weight, message, parameter), path(file), size(bytes) {}
    std::pair<int64_t, time_t> done() override {
      const axo_file::Info info(path, axo_file::IgnoreMissed);
      if (!info.IsMissed()) {
        const int64_t now = size > 0 ? static_cast<int64_t>(static_cast<__int128>(info.Size()) * steps / size) : steps;
        if (now > reached) {
          reached = now;
          last = time(nullptr);
        }
      }
      return {reached, last};
    }
    std::string type() const override { return "file"; }
    void Save(const axo_xml::XmlNode& node) const override {
      Step::Save(node);
      node.SetProp("path", path).SetProp("size", str::Str(size));
      if (reached) node.SetProp("done", str::Str(reached));
      node.SetProp("last", axo_date::DateTime(last).AsDateTime());
    }

    std::string path;
    int64_t size;
    int64_t reached = 0;
    time_t last = time(nullptr);
  };

  ProgressStatus() = default;
  explicit ProgressStatus(const axo_xml::XmlNode& node);
  void Save(const axo_xml::XmlNode& node) const;

  std::string key() const { return session + ":" + id; }
  void Comment(const std::string& message, const std::string& parameter) {
    if (message.empty()) return;
    msg = message;
    param = parameter;
  }
  void Add(std::unique_ptr<Step> watch) {
    if (watches.empty()) Comment(watch->msg, watch->param);
    watches.push_back(std::move(watch));
  }
  /// Counts the steps that are done by now.
  void CheckWatches();
  /// Counts them all: whoever reports the next step knows that they are over.
  void CompleteWatches();
  void Touch() { updated = time(nullptr); }

  std::string id;
  std::string action;
  std::string session;
  std::string user;
  time_t start = time(nullptr);
  time_t last = start;
  int64_t steps = 0;
  int64_t done = 0;
  std::string msg;
  std::string param;
  time_t updated = start;
  std::list<std::unique_ptr<Step>> watches;
};

namespace {

using Status = Session::ProgressStatus;

/// All records of the process. They outlive it in a file. A key begins with the id of a login session, which gives its
/// rights to whoever knows it: the log names only the progress.
struct ProgressData {
  ProgressData() = default;
  ~ProgressData();
  void Init();
  std::shared_ptr<Status> Find(const std::string& key);
  static std::string Path() { return "var/." + GetAxoName() + ".progress.xml"; }

  bool loaded = false;
  std::map<std::string, std::shared_ptr<Status>> records;
};

axo_thread::SafeLock& Lock() {
  static auto lock = new axo_thread::SafeLock;
  return *lock;
}

ProgressData* registry = nullptr;

ProgressData::~ProgressData() {
  registry = nullptr;
  if (!loaded) return;
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  try {
    axo_xml::Xml document;
    document.SetRoot("doc");
    for (const auto& [key, record] : records) record->Save(document.GetRoot().AppendChild("progress"));
    axo_file::Replace(Path(), document.Str());  // for nobody else: it holds the ids of login sessions
  } catch (const std::exception& e) {
    AXO_LOG(logger, ERROR, "The progress of requests is lost: %s", e.what());
  }
}

bool IsLoggedIn(const std::string& session) {
  auto& store = AuthenPrivate::Get();
  axo_thread::LockWrite guard(store.lock);
  store.Load();
  return store.sessions.contains(session);
}

void ProgressData::Init() {
  if (loaded) return;
  loaded = true;
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (!axo_file::Exists(Path())) return;
  const axo_xml::XmlFile document(Path());
  const auto nodes = document.GetNodes("/doc/progress");
  AXO_LOG(logger, INFO, "Load progress status %d", static_cast<int>(nodes.size()));
  for (const auto& node : nodes) {
    try {
      auto record = std::make_shared<Status>(node);
      if (!IsLoggedIn(record->session)) {  // he has logged out since
        AXO_LOG(logger, INFO, "%s", "Skip progress because bad auth ID");
      } else if (AuthenById(record->session).name() != record->user) {
        AXO_LOG(logger, WARNING, "Ignore progress '%s' of another user's session", record->id.c_str());
      } else if (records.try_emplace(record->key(), record).second) {
        AXO_LOG(logger, EXTINFO, "Load progress '%s'", record->id.c_str());
      } else {
        AXO_LOG(logger, WARNING, "Dupblicate progress '%s'", record->id.c_str());
      }
    } catch (const axo_err::Error&) {
      AXO_LOG(logger, WARNING, "%s", "Skip progress because bad auth ID");
    }
  }
}

std::shared_ptr<Status> ProgressData::Find(const std::string& key) {
  AXO_LOG(logger, TRACE, "%s id = %s", "GetProgress", key.substr(key.find(':') + 1).c_str());
  Init();
  const auto found = records.find(key);
  return found == records.end() ? nullptr : found->second;
}

}  // namespace

Session::ProgressStatus::ProgressStatus(const axo_xml::XmlNode& node)
    : id(node.GetProp("id")),
      action(node.GetProp("action")),
      session(node.GetProp("session")),
      user(node.GetProp("user")),
      steps(str::Int(node.GetProp("steps"))),
      done(str::Int(node.GetProp("done"))),
      msg(node.GetProp("msg")),
      param(ParamText(node)) {
  for (auto child = node.FirstChild(); child; child = child.Next()) {
    if (child.Name() != "watch") continue;
    const std::string type = child.GetProp("type");
    const int64_t weight = str::Int(child.GetProp("steps"));
    const std::string text = child.GetProp("msg");
    if (type == "file") {
      auto watch = std::make_unique<FileStep>(weight, text, ParamText(child), child.GetProp("path"),
                                              str::Int64(child.GetProp("size")));
      watch->reached = str::Int(child.GetProp("done"));
      watch->last = static_cast<long>(axo_date::DateTime(child.GetProp("last")));
      watches.push_back(std::move(watch));
    } else if (type == "restart") {
      watches.push_back(std::make_unique<RestartStep>(weight, text, ParamText(child),
                                                      static_cast<int>(str::Int(child.GetProp("pid")))));
    } else if (type == "message") {
      watches.push_back(std::make_unique<Step>(weight, text, ParamText(child)));
    } else {
      AXO_LOG(logger, WARNING, "Unknown watch type '%s'", type.c_str());
    }
  }
}

void Session::ProgressStatus::Save(const axo_xml::XmlNode& node) const {
  node.SetProp("id", id).SetProp("action", action).SetProp("session", session).SetProp("user", user);
  if (steps) node.SetProp("steps", str::Str(steps));
  if (done) node.SetProp("done", str::Str(done));
  node.SetNotEmptyProp("msg", msg);
  if (!param.empty()) node.AppendChild("param", param);
  for (const auto& watch : watches) watch->Save(node.AppendChild("watch"));
}

void Session::ProgressStatus::CheckWatches() {
  while (!watches.empty()) {
    const auto [count, when] = watches.front()->done();
    if (count < watches.front()->steps) return;
    watches.pop_front();
    done += count;
    last = when;
    if (!watches.empty()) Comment(watches.front()->msg, watches.front()->param);
  }
}

void Session::ProgressStatus::CompleteWatches() {
  for (const auto& watch : watches) done += watch->steps;
  watches.clear();
}

void Session::InitProgress() {
  const bool named = IHas("progress_session");
  if (!auth.has_id() && !named) {
    if (Has("progressid")) DelParam("progressid");
    return;
  }
  const std::string id = Param("progressid");
  if (id.empty()) return;
  const std::string session = named ? IParam("progress_session") : auth.id();
  const std::string key = session + ":" + id;

  axo_thread::SafeSection section(Lock());
  if (!registry) return;
  progress_ = registry->Find(key);
  if (progress_) return;
  std::erase_if(registry->records, [](const auto& entry) {
    if (entry.second->updated >= time(nullptr) - DropAfter) return false;
    // A browser that has its answer doesn't ask for the end.
    if (entry.second->done >= entry.second->steps)
      AXO_LOG(logger, EXTINFO, "Drop old progress '%s'", entry.second->id.c_str());
    else
      AXO_LOG(logger, WARNING, "Drop old progress '%s'", entry.second->id.c_str());
    return true;
  });
  AXO_LOG(logger, EXTINFO, "Register progress '%s'", id.c_str());
  progress_ = std::make_shared<ProgressStatus>();
  progress_->id = id;
  progress_->action = action.name() == "groupedit" ? Param("faction") : action.name();
  progress_->session = session;
  progress_->user = auth.name();
  registry->records[key] = progress_;
}

void Session::DropProgress(bool force) {
  if (!progress_ || (!force && str::StartsWith(progress_->id, "wait_"))) return;
  axo_thread::SafeSection section(Lock());
  // Besides the registry and this one, the request that has called this one holds the record: it goes on.
  if (!force && conn.isInternal() && progress_.use_count() > 2) return;
  progress_->CheckWatches();
  progress_->Touch();
  progress_->watches.clear();
  progress_->done = progress_->steps;
}

int64_t Session::ProgressAddSteps(int steps) {
  if (!progress_) return 0;
  axo_thread::SafeSection section(Lock());
  return progress_->steps += steps;
}

int64_t Session::ProgressAddDone(int steps) {
  if (!progress_) return 0;
  axo_thread::SafeSection section(Lock());
  progress_->CompleteWatches();
  progress_->done += steps;
  progress_->Touch();
  return progress_->done;
}

int64_t Session::ProgressNextStep(const std::string& msg, const std::string& param) {
  if (!progress_) return 0;
  axo_thread::SafeSection section(Lock());
  progress_->Comment(msg, param);
  return ProgressAddDone(1);
}

void Session::ProgressSetComment(const std::string& msg, const std::string& param) {
  if (!progress_) return;
  axo_thread::SafeSection section(Lock());
  progress_->Comment(msg, param);
}

int64_t Session::ProgressAddRestart(int weight, const std::string& msg) {
  if (!progress_) return 0;
  axo_thread::SafeSection section(Lock());
  progress_->Add(std::make_unique<Status::RestartStep>(weight, msg, "", axo_proc::Id()));
  return progress_->steps;
}

int64_t Session::ProgressAddFile(const std::string& path, int64_t size, int weight, const std::string& msg) {
  if (!progress_) return 0;
  axo_thread::SafeSection section(Lock());
  progress_->Add(std::make_unique<Status::FileStep>(weight, msg, path, path, size));
  return progress_->steps;
}

namespace {

/// Tells a client how far his request is.
class ActionProgressGet : public Action {
 public:
  ActionProgressGet() : Action("progress.get", axo_access::AccessPublic) {}
  bool IsModify(const Session&) const override { return false; }

  void Execute(Session& ses) const override {
    if (!ses.auth.has_id()) throw axo_err::Missed("auth_id", "");
    const std::string elid = ses.Param("elid");
    if (elid.empty()) throw axo_err::Value("elid", elid);

    axo_thread::SafeSection section(Lock());
    auto record = registry ? registry->Find(ses.auth.id() + ":" + elid) : nullptr;
    if (!record) {
      ses.NewNode("ok").SetProp("reason", "noprogress");
      return;
    }
    record->CheckWatches();
    record->Touch();
    if (record->steps && record->done == record->steps) {
      ses.NewNode("ok").SetProp("reason", "finished");
      const std::string key = record->key();
      record.reset();
      const auto entry = registry->records.find(key);
      if (entry != registry->records.end() && entry->second.use_count() == 1) registry->records.erase(entry);
      return;
    }
    if (record.use_count() > 2) ses.NewNode("running");  // besides the registry and this one, its request holds it
    ses.NewNode("action", record->action);
    ses.NewNode("start", str::Str(record->start));
    ses.NewNode("last", str::Str(record->last));
    ses.NewNode("now", str::Str(time(nullptr)));
    if (record->steps) {
      ses.NewNode("steps", str::Str(record->steps));
      ses.NewNode("done", str::Str(record->done));
    }
    if (const std::string comment = Comment(ses, *record); !comment.empty()) ses.NewNode("comment", comment);
  }

 private:
  static std::string Comment(const Session& ses, const Status& record) {
    const std::string path = "//msg[@name=" + axo_xml::EscapePropValue("progress_" + record.msg) + "]";
    for (std::string func = record.action; !func.empty();) {
      const auto text = GetMessages(ses.conn.lang(), func).GetNode(path);
      if (text) return str::Replace(text.Str(), "__param__", record.param);
      const auto dot = func.rfind('.');
      func.resize(dot == std::string::npos ? 0 : dot);
    }
    return record.msg;
  }
};

/// Reports progress for a request that has returned already.
class ActionProgressSet : public Action {
 public:
  ActionProgressSet() : Action("progress.set", axo_access::AccessSuper) {}
  bool IsModify(const Session&) const override { return false; }

  void Execute(Session& ses) const override {
    const std::string elid = ses.Param("elid");
    if (elid.empty()) throw axo_err::Value("elid", elid);
    axo_thread::SafeSection section(Lock());
    const auto record = registry ? registry->Find(elid) : nullptr;
    if (!record) return;

    const int64_t steps = str::Int(ses.Param("steps"));
    const std::string msg = ses.Param("msg");
    if (ses.Has("file")) {
      const std::string file = ses.Param("file");
      record->Add(std::make_unique<Status::FileStep>(steps, msg, file, file, str::Int64(ses.Param("size"))));
    } else if (ses.Has("restart")) {
      record->Add(std::make_unique<Status::RestartStep>(steps, msg, "", axo_proc::Id()));
    } else {
      record->steps += steps;
      if (ses.Has("done")) {
        record->CompleteWatches();
        record->done += str::Int(ses.Param("done"));
      }
      record->Comment(msg, ses.Param("param"));
    }
    ses.NewNode("steps", str::Str(record->steps));
    record->CheckWatches();
    record->Touch();
    ses.NewNode("done", str::Str(record->done));
  }
};

TVO_MODULE(progress_data, "axo:last") {
  auto data = std::make_shared<ProgressData>();
  registry = data.get();
  _RegisterComponent(data);
}

TVO_MODULE(progress, "") {
  new ActionProgressGet;
  new ActionProgressSet;
}

}  // namespace
}  // namespace tvo_api
