/*
 * Opens the form in a second session with the same connection, login and action, then copies the
 * values it shows into the request.
 */
#include <libaxo/axosession_form.h>
#include <tvoapi/unsent.h>

namespace tvo_api {

void KeepUnsent(Session& ses, const std::function<void(Session&)>& open) {
  Session form(ses.conn, ses.auth, ses.action);
  form.DelParam("sok");
  // Some forms say by their description which fields they have.
  if (const auto description = ses.xml.GetNode("/doc/metadata")) form.xml.GetRoot().AppendChild(description);
  open(form);
  const axo_session::XmlFormInputEnumerator::XmlSession values(form.xml);
  // What the caller sent wins; only fields absent from the request are filled in.
  for (auto node = form.xml.GetRoot().FirstChild(); node; node = node.Next())
    if (node.IsNode() && !ses.Has(node.Name())) ses.SetParam(node.Name(), values.Param(node.Name()));
}

}  // namespace tvo_api
