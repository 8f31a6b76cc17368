#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <algorithm>
#include <iostream>

#include "checks.h"
#include "choices.h"
#include "ids.h"
#include "macros.h"
#include "metric.h"
#include "nodes.h"
#include "objects.h"
#include "run.h"
#include "values.h"

namespace apiprobe {
namespace {

using axo_date::AccurateDateTime;

/// Runs a step. What it throws fails the current test file, and ends only the step.
template <class Step>
bool Guarded(const std::string& where, Step step) {
  std::string reason;
  try {
    step();
    return true;
  } catch (const std::exception& error) {
    reason = error.what();
  } catch (const axo_err::AssertError& error) {
    reason = "the test file lacks an element (" + error.desc() + ")";
  }
  std::cerr << where << print->line_break;
  print->Err(" " + reason);
  return false;
}

// ---- Which files are played

bool FitsEdition(const Xml& test, const std::string& manager) {
  const std::string dist = DistValue(manager);
  if (dist.empty()) return true;
  if (test.GetNode("/doc/run/skip[@dist=number(" + Quoted(dist) + ")]")) return false;
  const auto only = test.GetNode("/doc/run/only");
  if (!only) return true;
  if (str::Int(dist) != str::Int(only.GetProp("dist"))) return false;
  return IsCloudLinux(manager, dist) || only.GetProp("feature") != "cloudlinux";
}

bool FitsSystem(const Xml& test) {
  const auto systems = test.GetNodes("/doc/runos");
  if (!systems) return true;
  const std::string name = str::Lower(str::CGetWord(axo_env::GetOs()));
  const std::string version = str::CGetWord(axo_env::GetOsVersion(), '.');
  return std::any_of(systems.begin(), systems.end(), [&](const XmlNode& system) {
    std::string words = system.Str();
    str::GetWord(words, '_');
    if (str::GetWord(words, '_') != name) return false;
    const std::string wanted = str::GetWord(words, '_');
    return wanted.empty() || wanted == version;
  });
}

bool FitsBranch(const Xml& test) {
  const std::string own = Text(test, "/doc/info/branch");
  return own.empty() || own == "master" || own == branch;
}

void UpdateRevision(const Xml& test) {
  const auto next = static_cast<std::int32_t>(str::Int(test.GetRoot().GetProp("revision")) + 1);
  test.GetRoot().SetProp("revision", std::to_string(next));
}

void MergeIntoMaster(const Xml& test, const std::string& path) {
  const auto own = test.GetNode("/doc/info/branch");
  if (!own || own.Str() != branch) return;
  own.SetContent("master");
  UpdateRevision(test);
  test.Save(path);
}

// ---- What is known during a file

void ForgetSessionsAndChoices() {
  authid.clear();
  FieldSlist.clear();
  SelectSlist.clear();
  ReplacedWizSelect.clear();
  OldNewElid.clear();
  OkUrlParams.clear();
}

void ResetHelpers(const std::string& manager) {
  metric.manager = tree_manager.manager = nested_list_updater.list_req.manager = simple_req.manager = manager;
  for (const Xml* store : {&tree_updater.tree_nodes, &objs_keeper.lists, &field_list_updater.step_params,
                           static_cast<Xml*>(&variable_keeper)})
    store->RemoveNodes("/doc/*");
  tree_manager.action_tree.GetRoot();  // copies share a document only once there is one
  tree_manager.action_tree.RemoveNodes("//elid");
  tree_manager.action_tree.RemoveNodes("//*[@nestedlist='yes']/*");
  tree_manager.BuildActionTree();
  nested_list_updater.action_tree = tree_manager;
}

void RunLocalDependTest(const XmlNode& dependency, const std::string& manager) {
  env_played = true;
  ProcessTest(DependTestPath(manager, dependency.Str()), false);
}

// ---- One file

class TestFile {
 public:
  TestFile(const std::string& path, bool deleting)
      : path_(path), name_(WithoutLastWord(axo_file::Name(path))), deleting_(deleting) {}

  void Run() {
    bool chosen = false;
    const bool read = Step([&] { chosen = Choose(); });
    if (read && !chosen) return;
    Announce();
    if (read && !test_.GetNode(Enabled)) return;
    bool whole = true;
    if (read) Step([&] { whole = PlayAll(); });
    if (whole) Finish();
  }

 private:
  static constexpr char Enabled[] = "/doc/request[not(@disabled)]";

  template <class Body>
  bool Step(Body body) const {
    // A file that it depends on has been the current one meanwhile.
    const auto as_current = [&] {
      try {
        body();
      } catch (...) {
        current_test = name_;
        throw;
      }
    };
    return Guarded(" error in process test: " + path_, as_current);
  }

  bool WasCreated() const { return std::ranges::count(ExecutedEnvTests, name_) > 0; }
  /// What it makes has to outlast it: its deletions are played later.
  bool HoldsBack() const { return (as_depend || environment_) && !deleting_; }

  /// Whether the file is to be played now. If so, what it depends on has been.
  bool Choose() {
    ForgetSessionsAndChoices();
    current_step.clear();
    test_ = axo_xml::XmlFile(path_);
    const auto root = test_.GetRoot();
    if (root.GetProp("disabled") == "yes") return false;
    manager_ = root.GetProp("manager").empty() ? "core" : root.GetProp("manager");
    ResetHelpers(manager_);
    if (!FitsEdition(test_, manager_) || !FitsSystem(test_)) return false;
    if (merge) MergeIntoMaster(test_, path_);
    if (merge || !FitsBranch(test_)) return false;
    if (!junit_out) object_logger.delete_enabled = false;
    if (WasCreated() && !deleting_) return false;
    if (const auto dependency = root.FindNode("localdependency")) RunLocalDependTest(dependency, manager_);
    object_logger.manager = manager_;
    environment_ = Text(test_, "/doc/info/environment") == "on";
    return true;
  }

  void Announce() {
    if (environment_ && !deleting_) std::cout << "Create environment" << print->line_break;
    if (!environment_) env_played = false;
    current_test = name_;
    std::cout << print->info_color << name_ << " " << Text(test_, "/doc/info/number") << print->reset_color
              << print->line_break;
    ++print->test_total;
    start_ = AccurateDateTime();
  }

  /// False when it was told to stop before some request, and leave everything as it is then.
  bool PlayAll() {
    if (as_depend) StashDeleteObjects(test_);
    std::map<int, XmlNode> requests;
    for (const auto& request : test_.GetNodes(Enabled))
      requests[static_cast<int>(str::Int(request.GetProp("id")))] = request;
    const auto call = std::ranges::find_if(requests, [](auto& entry) { return entry.second.GetProp("type").empty(); });
    if (call != requests.end()) OpenSession(call->second, test_.GetRoot().GetProp("username"), manager_);

    start_ = AccurateDateTime();
    for (const auto& [key, request] : requests) {
      if (to && to == key) return false;
      if ((from && from > key) || (IsDeletion(request) ? HoldsBack() : WasCreated())) continue;
      current_step = request.GetProp("id");
      if (!Guarded(" error in test: " + name_ + " call: " + current_step, [&] { PlayOne(key, request); })) ++errors_;
      if (error_stop_flag && errors_) break;
    }
    return true;
  }

  void PlayOne(int key, const XmlNode& request) {
    if (const auto dependency = request.FindNode("dependency"))
      return RunRemoteDependTest(request, str::url::Decode(dependency.Str()));
    if (request.GetProp("type") == "console") return RunCommand(request, manager_, start_);

    const std::string function = request.GetProp("action");
    metric.AddAction(function);
    const std::string old_id = Rewrite(request);
    const Xml reply = Play(request, manager_, [&] {
      std::cout << current_step << "\t" << axo_date::Diff(start_, AccurateDateTime()) << "\tCALL: " << function
                << (IsModifying(request) ? " (modify)" : "");
    });
    Learn(request, reply, old_id);
    Judge(key, request, reply);
  }

  /// Makes the request fit this run. Returns the id that its object had in the recording.
  std::string Rewrite(const XmlNode& request) const {
    const std::string function = request.GetProp("action");
    RegenerateRandomNumber(request, manager_);
    ModifyOkUrlParams(request);
    GetWizardSelects(test_, request, manager_);
    field_list_updater.ModifyFieldListParams(request);
    if (ReplacedWizSelect.contains(WithoutLastWord(function)))
      ModifyNextWizardStep(request);
    else
      ModifySelectValues(test_, request);
    if (!macros_values.empty() || request.FindNode("localmacro")) ApplyMacros(request, manager_);

    const auto recorded = Recorded(request);
    std::string old_id = Text(Below(recorded, {"tparams", "elid"}));
    if (rewriting_) {
      if (old_id.empty()) old_id = IdOf(recorded);
      if (old_id.empty()) old_id = Text(recorded.FindNode("item.id"));
      LoadEnvironmentPairs();
      ModifyRequest(request.FindNode("params"), tree_manager.HasNewElid(function, old_id)
                                                    ? tree_manager.GetObjectElid(function, old_id)
                                                    : objs_keeper.FindIdFromList(request));
      ModifySuspendResumeRequest(request);
      nested_list_updater.ModifyNestedListRequest(request);
      nested_list_updater.ModifyBasketRequest(request);
    }
    tree_updater.UpdateTreeSVQueryNode(request);
    ModifyVariable(test_, request);
    return old_id;
  }

  void Learn(const XmlNode& request, const Xml& reply, const std::string& old_id) {
    const std::string function = request.GetProp("action");
    if (!HoldsBack()) object_logger.AddObject(request, reply);
    GetAllSelects(reply, request);
    tree_updater.GetAllTree(reply, request);
    objs_keeper.AddListObject(reply, function);
    if (const auto session = reply.GetNode("/doc/auth"); session && IsSuFunc(function)) {
      authid.push_back(session.Str());
      tree_manager.MergeLowLevelActionTree(request, manager_);
    }
    if (IsChlevelFunc(function))
      CalculateAuthId(static_cast<unsigned long>(std::max(0l, str::Int(Text(reply, "/doc/tparams/lp")))));
    if (!IsEqualElid(reply, request) || tree_manager.HasNewElid(function, old_id)) rewriting_ = true;
    if (!PutServiceElid(reply, request, manager_)) rewriting_ = true;
    if (IsModifying(request)) ExtractOkUrlParams(reply);
    ApplyVariable(test_, reply, request);
  }

  void Judge(int key, const XmlNode& request, const Xml& reply) {
    const auto checks = test_.GetNodes("/doc/request[@id='" + std::to_string(key) + "']/check[not(@disabled)]");
    const bool refused = bool(reply.GetNode("/doc/error"));
    if (checks) std::cout << print->line_break;
    RunChecks(request, checks, reply, manager_, errors_);
    if (!checks && !refused) print->Ok("");
    if (const auto first = request.FindNode("check"); refused && !(first && first.GetProp("class") == "error")) {
      print->Err(print->line_break + "\t Error occurred: " + Text(reply, "/doc/error/msg"));
      ++errors_;
    }
    if (IsDeletion(request)) CheckDelete(request, manager_);
  }

  // However the file has ended. One clean-up that fails doesn't keep the others from running.
  void Finish() const {
    if (environment_ && !deleting_) ExecutedEnvTests.push_back(name_);
    const auto duration = static_cast<int>(axo_date::Diff(start_, AccurateDateTime()));
    metric.total_time += duration;
    std::cout << print->line_break;
    if (const auto remote = test_.GetNode("/doc/request[@action='test.dependency']"))
      Step([&] { DeleteRemoteObjects(remote); });
    if (manager_ != Billing) Step([] { object_logger.DeleteAllObjects(); });
    Step([] { env_logger.DeleteFileObjects(); });
    if (!junit_out) return;
    print->PutTime(duration);
    print->AddToXml();
  }

  const std::string path_, name_;
  const bool deleting_;
  Xml test_;
  std::string manager_;
  bool environment_ = false;
  bool rewriting_ = false;  // a reply has had another id than in the recording
  unsigned long errors_ = 0;
  AccurateDateTime start_;
};

}  // namespace

void ProcessTest(const std::string& path, bool deleting) {
  if (path.ends_with(".xml")) TestFile(path, deleting).Run();
}

std::string DependTestPath(const std::string& manager, const std::string& name) {
  return axo_file::ConcatPath("var", manager + ".test", name + ".xml");
}

}  // namespace apiprobe
