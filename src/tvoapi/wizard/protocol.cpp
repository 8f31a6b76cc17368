/*
 * Handles one request to a wizard. Execute decides between two ways: the last page was sent, so
 * Finish submits the steps in order, or a page is wanted, so BuildStepList asks the steps about
 * their state and Show prepares the chosen one. The server keeps nothing between pages: what was
 * entered before travels as hidden inputs in each page and comes back as parameters. `checkonly`
 * and `sok` tell a step whether it is asked, checked or has to do its work.
 */
#include <libaxo/axoclient.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/wizard/action.h>

#include <algorithm>

namespace tvo_api {

using wizard::logger;

namespace {

// For the log only. The result may point into `value`, so it is good just as long as that string
// lives.
const char* Shown(const std::string& name, const std::string& value) {
  return axo_client::ParamIsHidden(name) ? "*" : value.c_str();
}

// What a step hands on to the following ones. What the user has entered himself stays.
void TakeValues(Session& ses, const axo_xml::Xml& reply) {
  for (auto node = reply.GetRoot().FirstChild(); node; node = node.Next()) {
    const auto text = node.FirstChild();
    // Just an element with a single piece of text is a value; an empty one or one with elements
    // inside is passed over.
    if (!node.IsNode() || ses.Has(node.Name()) || !text || !text.IsText() || text.Next()) continue;
    const std::string name = node.Name(), value = node.Str();
    ses.SetParam(name, value);
    AXO_LOG(logger, EXT, "WizSet value '%s' = '%s'", name.c_str(), Shown(name, value));
  }
}

// The value gets an element of that name in the reply, which has to stay a document.
bool MayCarry(const std::string& name) {
  static const std::string letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_";
  // "_a-1" passes, "1a" and "a:b" don't. An empty name fails the second test, as nothing is found
  // at position 0.
  return name.find_first_not_of(letters + "0123456789-.") == std::string::npos && name.find_first_of(letters) == 0;
}

// The names that don't travel with the page: they belong to a single request, or are the shown form's own.
StringSet GetHiddenSet(Session& ses) {
  StringSet names = {"sok",        "func",      "elid",     "plid",           "sback",    "snext",
                     "progressid", "operafake", "out",      "lang",           "theme",    "step",
                     "clickstat",  "checkonly", "redirect", "userexperience", "authinfo", "clicked_button",
                     "sfrom",      "made_for"};
  // Besides collecting names this fills the form: a field for which the step gave no value gets
  // the one from the request, so an entry is there again when the user returns to its page.
  const auto scan = [&names](Session& request, const std::string& name, axo_xml::XmlNode&, bool) {
    AXO_LOG(logger, EXTINFO, "Input name '%s' found on form", name.c_str());
    names.insert(name);
    if (const auto known = request.xml.GetRoot().FindNode(name)) {
      AXO_DEBUG(logger, "Value already set to '%s'", Shown(name, known.Str()));
    } else if (request.Has(name)) {
      AXO_DEBUG(logger, "Got field '%s' value from prev step", name.c_str());
      request.NewNode(name, request.Param(name));
    }
    return true;
  };
  axo_session::FormInputEnumerator(ses, scan).Run();
  return names;
}

// Two halves that need each other: the input makes the browser send the name, the element in the
// document holds its value. The name has to pass MayCarry first unless it is a fixed one.
void Carry(Session& ses, const axo_xml::XmlNode& field, const std::string& name, const std::string& value) {
  field.AppendChild("input").SetProp("type", "hidden").SetProp("name", name);
  ses.NewNode(name, value);
}

/// Whether this run can't do without a step that the caller may not use.
bool LacksRight(const BaseConnection& connection, const Authen& who, const Action& action) {
  // The access mask has one bit for each level: with mask 8 only level 3 gets past this line,
  // since 8 >> 3 is 1.
  if (!(action.access() >> who.level() & 1)) return false;  // it isn't for people like him
  Session ses(connection, who, action);
  // A function that isn't a Wizard has no state to ask for and counts as needed. A step counts
  // only when it would take part in this run.
  const auto step = dynamic_cast<const Wizard*>(&action);
  return !step || step->WizState(ses) == Wizard::Normal;
}

}  // namespace

// A step may have a title of its own for the list; otherwise the page's title serves, and without
// either the entry stays empty.
std::string wizard::Title(const axo_xml::Xml& page) {
  auto title = page.GetNode("/doc/messages/msg[@name='wizard_title']");
  if (!title) title = page.GetNode("/doc/messages/msg[@name='title']");
  return title ? title.Str() : std::string();
}

void WizardAction::Execute(Session& ses) const {
  AXO_DEBUG(logger, "XML '%s'", axo_client::MaskedText(ses.xml).c_str());
  // Has to come before anything reads the steps, because Add leaves them unsorted.
  Sort();
  // Without a step to do, all would seem to be done.
  const bool allowed = std::any_of(steps_.begin(), steps_.end(), [&ses](const Step& step) {
    return HasAction(step.step_name) && GetAction(step.step_name).Authorize(ses.auth);
  });
  if (!allowed) throw axo_err::Access("function", name()).add_message("msgval", name());
  const bool back = ses.Param("sback") == "ok";
  // WizardEventBefore has moved `sok` from the ordinary parameters to the internal ones, so it is
  // looked for there. Going back wins over sending: what is on the page is then not checked.
  const bool sent = !back && ses.IHas("sok");
  const bool next = sent && ses.Param("snext") == "ok";
  // Show puts `snext` into a page only if another step follows it in the list. A sent page without
  // it is therefore the last one, and the work can begin.
  if (sent && !next) {
    AXO_LOG(logger, EXTINFO, "Wizard '%s' done", name().c_str());
    StringVector all;
    for (const auto& step : steps_) all.push_back(step.step_name);
    return Finish(ses, all, true);
  }

  // After a failure the page of the failed step is shown again; if the error names none of the
  // steps, the requested one is used.
  std::string step = ses.IHas("error") ? GetErrorStep(ses) : std::string();
  if (step.empty()) step = ses.Param("step");
  // Whoever asks could name any function here, and it would run as if the panel itself had called it.
  if (!step.empty() && !Has(step)) throw axo_err::Missed("function", step);
  // `step` goes in as the page that the user was on and comes out as the page to show.
  const auto page = BuildStepList(ses, back, next, step);
  if (!step.empty()) return Show(ses, page, step);

  AXO_LOG(logger, WARNING, "%s", "Wizard finished with bad last step");
  StringVector listed;
  // Only steps that were listed take part here: those skipped, refused or jumped over are not
  // submitted.
  for (const auto& entry : page.GetNodes("/doc/steps/step")) listed.push_back(entry.GetProp("name"));
  Finish(ses, listed, false);
}

// One walk over the steps settles everything. With A, B, C and `step` B: going on checks B,
// empties `step`, and C as the next available one fills it; going back remembers A as `previous`
// and takes it on reaching B. With neither, B stays, and with no step given the first available
// one is taken.
axo_xml::Xml WizardAction::BuildStepList(Session& ses, bool back, bool next, std::string& step) const {
  AXO_LOG(logger, TRACE, "%s sback = '%s', snext = '%s', step = '%s'", "BuildStepList", back ? "true" : "false",
          next ? "true" : "false", step.c_str());
  SessionConnection connection(ses);
  connection.del_param("sok");
  // With this a Wizard step tells its state and its successor but does no work, so asking all of
  // them changes nothing through WizDone.
  connection.set_param("checkonly", "on");
  const auto list = ses.NewNode("steps");
  std::string previous, jump, refused;
  for (const auto& known : steps_) {
    const std::string& name = known.step_name;
    // After a step has named its successor, those between are neither asked nor listed. If the
    // named one doesn't follow, the rest of the list is passed over.
    if (!jump.empty() && name != jump) continue;
    jump.clear();
    if (!HasAction(name)) {
      AXO_LOG(logger, ERROR, "Missed action '%s'", name.c_str());
      continue;
    }
    const Action& action = GetAction(name);
    if (!action.Authorize(ses.auth)) {
      AXO_LOG(logger, EXTINFO, "Skip unathorized action '%s'", name.c_str());
      // `step` is empty here only after the current page was accepted and before a further one was
      // found. Just the first refusal is kept, and it matters only if no page turns up at all.
      if (next && step.empty() && refused.empty() && LacksRight(connection, ses.auth, action)) refused = name;
      continue;
    }

    const bool current = name == step;
    // Together with `checkonly` this makes the step check what was entered, in WizSet, without
    // doing its work.
    if (current && next) connection.set_param("sok", "ok");
    const auto reply = InternalCall(connection, ses.auth, action);
    if (current && next) {
      AXO_DEBUG(logger, "WizSet result '%s'", axo_client::MaskedText(reply).c_str());
      // The following steps are only asked again; left in, it would make them check pages that
      // nobody has filled in yet.
      connection.del_param("sok");
      TakeValues(ses, reply);
    }
    // A function that refuses the caller answers with nothing at all.
    if (reply.GetNode("/doc/skip") || !reply.GetNode("/doc[@func]")) continue;

    const std::string title = wizard::Title(reply);
    const bool available = !reply.GetNode("/doc/unavailable");
    if (current && next) {
      AXO_DEBUG(logger, "%s", "next step");
      // Empty means "take the next available one", which the branch for the first available step
      // does later in this walk.
      step.clear();
    } else if (current && back) {
      AXO_DEBUG(logger, "%s", "prev step");
      step = previous;
    } else if (current) {
      AXO_DEBUG(logger, "%s", "current step");
      if (!available) throw axo_err::Error("wizard_unavailable", name, title);
    } else if (available && step.empty()) {
      AXO_DEBUG(logger, "%s", "first available step");
      step = name;
    } else if (available && back) {
      AXO_DEBUG(logger, "%s", "next available step");
      previous = name;
    }

    AXO_LOG(logger, EXT, "Add step '%s'", name.c_str());
    const auto entry = list.AppendChild("step", title).SetProp("name", name);
    if (!available) {
      entry.SetProp("unavailable", "yes");
    } else if (const auto target = reply.GetNode("/doc/next")) {
      // Comes from NextStep of the step. An unavailable step can't direct the way.
      jump = target.Str();
    }
  }

  // All would seem to be done, without the work that he has just chosen.
  if (step.empty() && !refused.empty()) throw axo_err::Access("function", refused).add_message("msgval", refused);

  axo_xml::Xml page;
  if (!step.empty()) {
    // Now the whole page is wanted: under `checkonly` Wizard::Get leaves out WizGet, and with it
    // the values.
    connection.del_param("checkonly");
    page = InternalCall(connection, ses.auth, GetAction(step));
  }
  // Appended even when there is no page, because Execute then reads from it which steps to finish.
  page.GetRoot().AppendChild(list);
  return page;
}

void WizardAction::Show(Session& ses, const axo_xml::Xml& page, const std::string& step) const {
  const auto form = page.GetNode("/doc/metadata/form");
  if (!form) {
    AXO_LOG(logger, ERROR, "Wizard metadata '%s' have no form in it", step.c_str());
    throw axo_err::Missed("metadata", step);
  }
  if (!page.GetNode("/doc/metadata/form//field")) {
    AXO_LOG(logger, ERROR, "Wizard form '%s' have no fields", step.c_str());
    throw axo_err::Missed("function_field", step);
  }
  // One that every user sees: what he may not see is taken out of the page.
  auto carrier = page.GetNode("/doc/metadata/form//field[not(@level or parent::page/@level)]");
  // If every field is limited to some level, a nameless one is added just to hold the hidden
  // inputs.
  if (!carrier) carrier = form.AppendChild("field").SetProp("name", "wizard_values").SetProp("noname", "yes");
  ses.xml = page;

  // Must follow the assignment of the page: it looks for values in that document and adds the
  // missing ones there.
  const StringSet hidden = GetHiddenSet(ses);
  StringVector params;
  ses.GetParams(params);
  for (const auto& name : params) {
    if (hidden.contains(name)) continue;
    if (MayCarry(name)) {
      Carry(ses, carrier, name, ses.Param(name));
    } else {
      AXO_LOG(logger, WARNING, "Invalid param name '%s'", name.c_str());
    }
  }

  if (const auto entry = page.GetNode("/doc/steps/step[@name=" + axo_xml::EscapePropValue(step) + "]")) {
    // `snext` is among the names that don't travel by themselves, so it is decided anew for each
    // page.
    if (entry.Next()) Carry(ses, carrier, "snext", "ok");
    // Of A, B, C the first is "first", B "middle" and C "last"; a step alone in the list gets no
    // mark.
    if (entry.Next() || entry.Prev())
      form.SetProp("wizard", !entry.Next() ? "last" : entry.Prev() ? "middle" : "first");
  } else {
    AXO_LOG(logger, WARNING, "wizard step '%s' missed in step list", step.c_str());
  }
  // Marks the page for WizardEventAfter, which turns the type back into "form" if nothing was
  // submitted.
  form.Parent().SetProp("type", "wizard");
  if (const auto ok = page.GetNode("/doc/ok[not(@type)]")) ok.Unlink();
}

std::string WizardAction::GetErrorStep(const Session& ses) const {
  const axo_xml::XmlString error(ses.IParam("error"));
  AXO_LOG(logger, TRACE, "%s err = '%s'", "GetErrorStep", axo_client::MaskedText(error).c_str());
  StringSet passed;
  for (const auto& node : error.GetNodes("//action")) passed.insert(node.Str());
  // The order of the wizard decides, not that of the error: if several of its steps are named, the
  // earliest is shown.
  for (const auto& known : steps_) {
    if (!passed.contains(known.step_name)) continue;
    AXO_DEBUG(logger, "Error step = '%s'", known.step_name.c_str());
    return known.step_name;
  }
  AXO_LOG(logger, WARNING, "Error from one of action '%s' which is not part of the wizard '%s'",
          str::Join(passed, "; ").c_str(), name().c_str());
  return {};
}

void WizardAction::Finish(Session& ses, const StringVector& steps, bool outputs) const {
  SessionConnection connection(ses);
  // `sok` without `checkonly` is what sends Wizard::Set to WizDone.
  connection.set_param("sok", "ok");
  connection.del_param("checkonly");
  const auto result = ses.xml.GetRoot();
  bool answered = false;
  for (const auto& name : steps) {
    const Action& action = GetAction(name);
    // A step that the caller may not use is left out only if the run can do without it. One that
    // is needed is submitted all the same, so it isn't dropped in silence.
    if (!action.Authorize(ses.auth) && !LacksRight(connection, ses.auth, action)) continue;
    const auto reply = Submit(connection, ses.auth, name);
    // Before the next step runs, so that a result such as a new id is among the request's values;
    // what is already there is not replaced.
    TakeValues(ses, reply);
    for (const auto& note : reply.GetNodes("/doc/banner")) result.AppendChild(note);
    if (outputs)
      for (const auto& node : reply.GetNodes("/doc/*[@saveoutput='yes']")) result.AppendChild(node);
    // Several steps may each create something; the mark tells whose id it is.
    if (const auto id = reply.GetNode("/doc/id")) result.AppendChild(id).SetProp("step", name);
    const auto ok = reply.GetNode("/doc/ok[@type]");
    // The first answer with a type decides what happens after the wizard; later ones are ignored,
    // and without any the plain one is given.
    if (!ok || answered) continue;
    result.AppendChild(ok);
    answered = true;
  }
  if (!answered) ses.Ok();
}

}  // namespace tvo_api
