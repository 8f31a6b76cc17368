#include <libaxo/axoerr.h>
#include <libaxo/db/table.h>
#include <tvoapi/action/registry.h>
#include <tvoapi/action_kinds.h>

namespace tvo_api {

using action::logger;

bool ModuleAction::Authorize(const Authen& who) const {
  return who.level() == 31 || Action::Authorize(who);
}

void ModuleAction::Execute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s name = '%s' user = '%s' level = %d", "Execute", name().c_str(), ses.auth.name().c_str(),
          ses.auth.level());
  ModuleExecute(ses);
}

// ---- Forms

void FormAction::Execute(Session& ses) const {
  if (ses.Param("stylesheet") == "editinlist") ses.xml.GetRoot().SetProp("stylesheet", "editinlist");
  if (ses.IsSetValues()) {
    const std::string field = ses.Param("sv_field");
    SetValues(ses, field, ses.Param(field));
  } else {
    ModuleAction::Execute(ses);
  }
}

void FormAction::ModuleExecute(Session& ses) const {
  const std::string elid = ses.Param("elid");
  if (!ses.IsSubmitted()) return Get(ses, elid);
  if (elid.empty()) {
    New(ses);
  } else {
    Set(ses, elid);
  }
  ses.Ok();
}

void FormAction::Get(Session&, const std::string&) const {}
void FormAction::Set(Session&, const std::string&) const {}
void FormAction::New(Session& ses) const {
  Set(ses, {});
}
void FormAction::SetValues(Session&, const std::string&, const std::string&) const {}

ReportAction::ReportAction(const std::string& name, axo_access::AccessMask access, const Action*)
    : FormAction(name, access) {}
void ReportAction::Get(Session& ses, const std::string&) const {
  ReportFormTune(ses);
}
void ReportAction::Set(Session& ses, const std::string&) const {
  ReportExecute(ses);
}
void ReportAction::ReportFormTune(Session&) const {}

// ---- Lists

void ListAction::ModuleExecute(Session& ses) const {
  if (ses.Has("hint_field")) {
    ses.NewNode("value", ActiveHint(ses, ses.Param("elid"), ses.Param("hint_field"), ses.Param("value")));
  } else if (ses.Has("has_record")) {
    HasRecord(ses, {}, {}, ses.Param("has_record"));
  } else {
    BuildMetadata(ses);
    if (!ses.Has("tnodata")) List(ses);
  }
}

void ListAction::BuildMetadata(Session&) const {}
std::string ListAction::ActiveHint(Session&, const std::string&, const std::string&, const std::string&) const {
  return {};
}
std::string ListAction::KeyOf(axo_db::CustomTable& record) const {
  const auto key = record.name() == name() ? record.FieldByName("name") : nullptr;
  return key ? key->AsString() : std::string();
}
void ListAction::HasRecord(Session& ses, const std::string&, const std::string&, const std::string&) const {
  List(ses);
}

StdListAction::StdListAction(const std::string& name, axo_access::AccessMask access, const Action* parent)
    : ListAction(name, access, parent), edit_(access, this), del_(access, this) {}

void StdListAction::Get(Session&, const std::string&) const {}
void StdListAction::Set(Session&, const std::string&) const {}
void StdListAction::New(Session& ses) const {
  Set(ses, {});
}
void StdListAction::Del(Session&, const std::string&) const {}
void StdListAction::FormValidate(Session&) const {}
void StdListAction::FormSetValues(Session&, const std::string&, const std::string&) const {}

void StdListAction::set_one_per_proc(GroupModeType mode) {
  del_.set_one_per_proc(mode);
}

StdListAction::EditAction::EditAction(axo_access::AccessMask access, const StdListAction* parent)
    : FormAction("edit", access, parent), list_(parent) {}
void StdListAction::EditAction::Validate(Session& ses) const {
  list_->FormValidate(ses);
}
bool StdListAction::EditAction::CheckAccess(const Authen& who) const {
  return list_->CheckAccess(who);
}
void StdListAction::EditAction::Get(Session& ses, const std::string& elid) const {
  list_->Get(ses, elid);
}
void StdListAction::EditAction::Set(Session& ses, const std::string& elid) const {
  list_->Set(ses, elid);
}
void StdListAction::EditAction::New(Session& ses) const {
  list_->New(ses);
}
void StdListAction::EditAction::SetValues(Session& ses, const std::string& field, const std::string& value) const {
  list_->FormSetValues(ses, field, value);
}

StdListAction::DelAction::DelAction(axo_access::AccessMask access, const StdListAction* parent)
    : GroupAction("delete", access, parent), list_(parent) {}
bool StdListAction::DelAction::CheckAccess(const Authen& who) const {
  return list_->CheckAccess(who);
}
void StdListAction::DelAction::ProcessOne(Session& ses, const std::string& elid) const {
  list_->Del(ses, elid);
}

ExtListAction::ExtListAction(const std::string& name, axo_access::AccessMask access, const Action* parent)
    : StdListAction(name, access, parent), resume_(access, this), suspend_(access, this) {}

void ExtListAction::set_one_per_proc(GroupModeType mode) {
  StdListAction::set_one_per_proc(mode);
  resume_.set_one_per_proc(mode);
  suspend_.set_one_per_proc(mode);
}

ExtListAction::ResumeAction::ResumeAction(axo_access::AccessMask access, const ExtListAction* parent)
    : GroupAction("resume", access, parent), list_(parent) {}
bool ExtListAction::ResumeAction::CheckAccess(const Authen& who) const {
  return list_->CheckAccess(who);
}
void ExtListAction::ResumeAction::ProcessOne(Session& ses, const std::string& elid) const {
  list_->Resume(ses, elid);
}

ExtListAction::SuspendAction::SuspendAction(axo_access::AccessMask access, const ExtListAction* parent)
    : GroupAction("suspend", access, parent), list_(parent) {}
bool ExtListAction::SuspendAction::CheckAccess(const Authen& who) const {
  return list_->CheckAccess(who);
}
void ExtListAction::SuspendAction::ProcessOne(Session& ses, const std::string& elid) const {
  list_->Suspend(ses, elid);
}

// ---- Checks of single values

CheckValue::CheckValue(const std::string& name, bool trim, axo_access::AccessMask access)
    : Action("check." + name, access), trim_(trim) {}

bool CheckValue::Check(std::string&, const std::string&) const {
  return false;
}

CheckValue::Result CheckValue::Check(std::string& value, const std::string& args, StringMap&) const {
  return Check(value, args);
}

}  // namespace tvo_api
