#include <json/writer.h>
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axotask.h>
#include <tvoapi/autotask.h>
#include <tvoapi/tvoapi.h>
#include <tvocommonbase/private.h>
#include <tvocommonbase/specstat.h>
#include <tvodb/tvodb.h>

#include <ctime>

namespace specstat {
namespace {

using tvo_api::Session;
using tvopriv_helpers::logger;
using tvopriv_helpers::UnlockOnDone;

// The run's file. The first section makes it.
const std::string FileParam = "stat_file";
const std::string Folder = "var/tvostat";
const std::string Sender = "sbin/panverastat";

/// One run at a time.
class EventPrevent : public tvo_api::Event {
 public:
  EventPrevent() : Event("tvostat", "tvostat.prevent", Before, "#10000") {}
  void BeforeExecute(Session&) const override {
    if (!mutex_.TryLock()) {
      AXO_LOG(logger, WARNING, "%s", "tvostat already in process. Skip new instance");
      tvo_api::SkipAll();
    }
    AXO_DEBUG(logger, "%s", "Start new tvostat collect");
    new UnlockOnDone(mutex_);
  }

 private:
  mutable axo_thread::Mutex mutex_;
};

/// Ends the file that the sections before it have filled, and hands it to the program that sends it.
class ActionTvostat : public tvo_api::ConstAction {
 public:
  ActionTvostat() : ConstAction("tvostat", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override {
    const std::string path = ses.IParam(FileParam);
    if (path.empty() || !axo_file::Exists(path)) return;
    axo_file::Append(path, "\n}\n");
    const std::string ready = path + ".stat";
    new axo_job::MoveFile(path, ready);
    AXO_DEBUG(logger, "Stat filename '%s'", ready.c_str());
    if (axo_file::Exists(Sender))
      axo_task::LongTask(Sender, "tvostat", "tvostat")
          .SetParams({"panvera", ready})
          .Start(axo_task::AtCommit | axo_task::Reenter);
  }
};

std::string DailyRandom() {
  const auto below = [](int limit) { return str::Str(static_cast<long>(str::Random<unsigned char>() % limit)); };
  const std::string hour = below(24);
  return below(60) + " " + hour + " * * *";
}

TVO_MODULE(specstat, "tvodb") {
  new EventPrevent;
  new ActionTvostat;
  MakeCollectors();
  tvo_api::task::Schedule(
      axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/axoctl -m " + tvo_api::GetAxoName() + " tvostat"),
      DailyRandom(), "Panvera stat handler (panvera)");
}

}  // namespace

std::string JsonEscape(const std::string& text) {
  return Json::valueToQuotedString(text.c_str());
}

void StatRawData::BeginModuleStat(const std::string& name, bool first) {
  text_ = first ? "" : ",";
  text_ += "\n" + JsonEscape(name) + " : [";
}

void StatRawData::AddData(const std::vector<std::pair<std::string, std::string>>& values) {
  std::string record;
  for (const auto& [name, value] : values)
    str::inpl::Append(record, JsonEscape(name) + " : " + JsonEscape(value), ", ");
  text_ += (has_records_ ? ",\n{ " : "\n{ ") + record + " }";
  has_records_ = true;
}

void StatRawData::EndModuleStat() {
  text_ += "\n]";
}

EventSpecStat::EventSpecStat(const std::string& name) : Event("tvostat", "tvostat." + name, After, ""), name_(name) {}

void EventSpecStat::BeforeExecute(Session& ses) const {
  std::string path = ses.IParam(FileParam);
  const bool first = path.empty();
  if (first) {
    axo_file::MkDir(Folder);
    path = Folder + "/tvostat." + str::Str(static_cast<long>(time(nullptr))) + ".raw";
    new axo_job::CreateFile(path, "{");
    ses.SetIParam(FileParam, path);
  }
  StatRawData data;
  data.BeginModuleStat(name_, first);
  try {
    Collect(data);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Failed to collect '%s' stat. Reason: %s", name_.c_str(), error.what());
  }
  data.EndModuleStat();
  axo_file::Append(path, data.GetStatStr());
}

void EventSpecStat::FillFromQuery(StatRawData& data, const std::string& sql, const StringSet& depersonalized) const {
  for (auto rows = tvo_db::GetCache()->Query(sql); !rows->Eof(); rows->Next()) {
    std::vector<std::pair<std::string, std::string>> values;
    for (int column = 0; column < rows->ColCount(); ++column) {
      const std::string name = rows->ColName(column), value = rows->AsString(column);
      values.emplace_back(name, !value.empty() && depersonalized.contains(name) ? Depersonalize(value) : value);
    }
    data.AddData(values);
  }
}

std::string EventSpecStat::Depersonalize(const std::string& value) const {
  axo_hash::Hash digest(axo_hash::htMd5);
  digest.Update(value);
  return str::hex::Encode(digest.Str());
}

}  // namespace specstat
