/*
 * Turns what happens to a site into calls of the virtual functions of EventWeb, so that a server's
 * hook only overrides those it needs. A save goes through EventWeb::AfterExecute, the other four
 * events through small forwarding objects. During a save the hooks share internal parameters of
 * the session: the first one reads the features from the form, and each leaves the rest in
 * "web_features" for the next. The jobs at the end put hard links in place.
 */
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <web/web.h>

namespace {

axo_log::Module logger("web", "panvera");

}  // namespace

namespace web {
namespace {

using tvo_api::Session;

/// Hands one of the four plain functions of a site on to its owner.
class EventWebEvent : public tvo_api::Event {
 public:
  using Operation = void (EventWeb::*)(Session&) const;

  EventWebEvent(const std::string& action, const EventWeb& owner, const std::string& order, Operation operation)
      : Event(action, owner.name(), After, order), owner_(owner), operation_(operation) {}

  // The pointer is to a virtual function, so the override of the derived server runs, although the
  // pointer was taken in the base's constructor.
  void AfterExecute(Session& ses) const override { (owner_.*operation_)(ses); }

 private:
  // Only a reference: the owner has to outlive this event.
  const EventWeb& owner_;
  Operation operation_;
};

/// Collects the duties of a form's inputs.
class GetFeatureList {
 public:
  explicit GetFeatureList(StringSet& features) : features_(features) {}

  bool operator()(Session& ses, const std::string& name, axo_xml::XmlNode& input, bool hidden) {
    const std::string duty = input.GetProp("duty");
    if (!hidden && !duty.empty() && IsAskedFor(ses, name, input)) features_.insert(duty);
    return true;
  }

 private:
  // A ticked box counts by itself. A select counts only if one of its "duty" children has the
  // chosen value; what is then collected is the select's own `duty`.
  static bool IsAskedFor(const Session& ses, const std::string& name, const axo_xml::XmlNode& input) {
    if (input.Name() == "input") return input.GetProp("type") == "checkbox" && ses.Checked(name);
    if (input.Name() != "select") return false;
    for (auto child = input.FirstChild(); child; child = child.Next())
      if (child.IsNode() && child.Name() == "duty" && child.GetProp("value") == ses.Param(name)) return true;
    return false;
  }

  StringSet& features_;
};

StringSet UnservedFeatures(Session& ses) {
  StringSet features;
  if (ses.IHas("web_features")) {
    str::Split(ses.IParam("web_features"), " ", features);
    return features;
  }
  axo_session::FormInputEnumerator(ses, GetFeatureList(features)).Run();
  features.insert("http");
  return features;
}

}  // namespace

EventWeb::EventWeb(const std::string& name, const std::string& order) : Event("webdomain.edit", name, After, order) {
  new EventWebEvent("webdomain.plain", *this, order, &EventWeb::Plain);
  new EventWebEvent("webdomain.delete.one", *this, order, &EventWeb::Delete);
  new EventWebEvent("webdomain.suspend.one", *this, order, &EventWeb::Suspend);
  new EventWebEvent("webdomain.resume.one", *this, order, &EventWeb::Resume);
}

void EventWeb::AfterExecute(Session& ses) const {
  if (!ses.IsSubmitted()) return;
  StringSet features = UnservedFeatures(ses);
  const size_t offered = features.size();
  if (!offered) return Delete(ses);

  Edit(ses, features);
  AXO_LOG(logger, INFO, "Process '%s' %d features left", name().c_str(), static_cast<int>(offered));
  // If "http cgi" came in and "cgi" is left, 0 < 1 < 2 holds and the next server gets the back
  // end's address. If nothing was taken, the address stays as it was.
  if (!features.empty() && features.size() < offered) ses.SetIParam("listen_on", axo_cf::GetParam("BackendBind"));
  ses.SetIParam("web_features", str::Join(features, " "));
}

void EventWeb::Edit(Session&, StringSet&) const {}
void EventWeb::Plain(Session&) const {}
void EventWeb::Delete(Session&) const {}
void EventWeb::Suspend(Session&) const {}
void EventWeb::Resume(Session&) const {}

}  // namespace web

namespace axo_job {

HardLink::HardLink(const std::string& source, const std::string& target) : RemoveFile(target) {
  axo_file::MkHardLink(source, target);
}

// Looks the source up only now, so a file that took its name during the transaction is the one
// linked. The target goes first, since a link can't be made over an existing name.
void RestoreHardLink::Restore(const char* end) const {
  AXO_LOG(logger, TRACE, "%s : restoring hardlink '%s'->'%s'", end, source_.c_str(), target_.c_str());
  axo_file::RemoveFile(target_);
  axo_file::MkHardLink(source_, target_);
}

}  // namespace axo_job
