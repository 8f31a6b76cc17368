#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/userrights.h>

#include <algorithm>
#include <optional>
#include <vector>

namespace core {
namespace {

using tvo_api::Session;

struct Task {
  std::string queue, name, id;
  StringMap info;

  // "backup.run/backuprun.7": the state file's place.
  std::string Key() const {
    return axo_file::ConcatPath(queue, axo_file::Name(axo_task::TaskInfoFile(name, id, queue)));
  }
};

Task Read(const std::string& queue, std::string file) {
  const std::string program = str::GetWord(file, '.');
  return {queue, program, file, axo_task::GetInfo(program, file, queue)};
}

// Tasks end while others are read.
void ReadQueue(const std::string& queue, std::vector<Task>& tasks) {
  for (axo_file::Dir dir(axo_file::ConcatPath("var/run", queue), axo_file::IgnoreMissed); dir.Read();) {
    if (dir.name().front() == '.' || !dir.Info(axo_file::NoFollow | axo_file::IgnoreMissed).IsFile()) continue;
    Task task = Read(queue, dir.name());
    if (!task.info["realname"].empty()) tasks.push_back(std::move(task));
  }
}

/// What runs comes first, then what has failed, the latest first, and then what waits, in its order.
bool ComesFirst(const Task& a, const Task& b) {
  const auto rank = [](const Task& task) {
    const std::string status = str::Lower(task.info.at("status"));
    return status == "run" ? 0 : status == "pre" ? 2 : 1;
  };
  if (rank(a) != rank(b)) return rank(a) < rank(b);
  return rank(a) == 1 ? a.info.at("created") > b.info.at("created") : a.info.at("created") < b.info.at("created");
}

std::vector<Task> Tasks() {
  std::vector<Task> tasks;
  ReadQueue("", tasks);
  for (axo_file::Dir dir("var/run", axo_file::IgnoreMissed); dir.Read();)
    if (dir.name().front() != '.' && dir.Info(axo_file::NoFollow | axo_file::IgnoreMissed).IsDir())
      ReadQueue(dir.name(), tasks);
  return tasks;
}

/// Whoever is shown only some users sees only the work that is called by one of them, and what waits in a queue of his
/// own.
struct Sight {
  explicit Sight(const Session& ses) : own_queue("#" + ses.auth.name()) {
    tvo_api::HiddenUsers hidden(ses);
    if (hidden.Any()) users = hidden.Seen(axo_access::User).value_or(StringSet());
  }
  bool Has(const Task& task) const { return !users || users->contains(task.id) || task.queue.ends_with(own_queue); }

  const std::string own_queue;
  std::optional<StringSet> users;
};

/// Long work in the background: what waits, runs or has failed.
class ActionLongTask : public tvo_api::StdListAction {
 public:
  ActionLongTask() : StdListAction("longtask", axo_access::AccessAdmin) {}

  void List(Session& ses) const override {
    const auto page = ses.xml.GetNode("/doc/metadata");
    std::vector<Task> tasks = Tasks();
    std::erase_if(tasks, [sight = Sight(ses)](const Task& task) { return !sight.Has(task); });
    std::stable_sort(tasks.begin(), tasks.end(), ComesFirst);
    for (auto& task : tasks) {
      const std::string status = str::Lower(task.info["status"]);
      if (page && (status == "run" || status == "pre")) page.SetProp("autoupdate", "10");
      ses.NewElem();
      ses.AddChildNode("key", task.Key());
      ses.AddChildNode("name", task.info["realname"]);
      ses.AddChildNode("id", task.id);
      ses.AddChildNode("queue", task.queue);
      ses.AddChildNode("status", status);
      ses.AddChildNode("created", str::CGetWord(task.info["created"], '.'));
      ses.AddChildNode("startdate", task.info["startdate"]);
    }
  }

  void Get(Session& ses, const std::string& elid) const override {
    Task task = Find(ses, elid);
    for (const char* field : {"realname", "created", "startdate", "enddate", "result"})
      ses.NewNode(field, task.info[field]);
  }

  // Stops it if it still runs, and forgets it.
  void Del(Session& ses, const std::string& elid) const override {
    Task task = Find(ses, elid);
    if (axo_task::IsRuning(task.name, task.id, task.queue)) {
      if (ses.auth.level() < axo_access::Super && str::Int(task.info["level"]) >= axo_access::Super)
        throw axo_err::Access("longtask", elid);
      axo_task::Kill(task.name, task.id, task.queue, 5);
    } else {
      axo_file::Remove(axo_task::TaskInfoFile(task.name, task.id, task.queue));
    }
  }

 private:
  static Task Find(const Session& ses, const std::string& elid) {
    std::string file = elid, queue;
    if (file.find('/') != std::string::npos) queue = str::GetWord(file, '/');
    // Among thousands that wait only this one is read.
    if (!file.empty() && file.front() != '.' && !queue.starts_with('.') && file.find('/') == std::string::npos)
      if (Task task = Read(queue, file); !task.info["realname"].empty() && Sight(ses).Has(task)) return task;
    throw axo_err::Missed("longtask", elid);
  }
};

TVO_MODULE(core_longtask, "") {
  new ActionLongTask;
}

}  // namespace
}  // namespace core
