#include "objects.h"

#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axosession.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <iostream>

#include "calls.h"
#include "ids.h"
#include "print.h"

namespace apiprobe {
namespace {

using str::url::Decode;
using str::url::Encode;

const std::string ObjectLog = "var/delete_objects";

Xml LoadLog() {
  return axo_file::Exists(ObjectLog) ? axo_xml::XmlFile(ObjectLog) : Xml();
}

// The first word names the kind, also for a wizard's step. Not so for the form of a list below another one: by its id
// the outer list would delete somebody else's row.
std::string DeletionOf(const std::string& function) {
  return (function.ends_with(".edit") ? WithoutLastWord(function) : str::CGetWord(function, '.')) + ".delete";
}

std::string SentValue(const XmlNode& request, const std::string& name) {
  const Parameters parameters(request);
  return parameters.IsMultipart() ? parameters.Get(name) : Decode(parameters.Get(name));
}

// The next object with such an id is somebody else's.
void StrikeDeleted(const Xml& log, const XmlNode& request, const Xml& reply) {
  for (std::string ids = SentValue(request, "elid"); !ids.empty();) {
    const std::string id = axo_session::GetElid(ids);
    if (reply.GetNode("/doc/warning[@elid=" + Quoted(id) + "]")) continue;
    for (const auto& object : log.GetNodes("//object[@elid=" + Quoted(id) + " or @name=" + Quoted(id) + "]"))
      if (DeletionOf(object.GetProp("action")) == request.GetProp("action")) object.Unlink();
  }
}

struct RemotePanel {
  explicit RemotePanel(const XmlNode& request) {
    std::string text = Decode(Text(request.FindNode("postdata")));
    if (text.empty() && request.FindNode("params")) text = Variable(request, "QUERY_STRING");
    url = Decode(GetValueFromQuery(text, "url"));
    login = GetValueFromQuery(text, "username") + ":" + GetValueFromQuery(text, "password");
  }

  /// An error is thrown.
  void Query(const std::string& query) const {
    axo_client::Remote panel(url);
    panel.AddParam("authinfo", login);
    panel.Query(query);
  }

  std::string url, login;
};

}  // namespace

void ObjectLogger::AddObject(const XmlNode& request, const Xml& reply) const {
  if (reply.GetNode("/doc/error")) return;
  const Xml log = LoadLog();
  if (IsDeletion(request)) {
    StrikeDeleted(log, request, reply);
  } else {
    const std::string id = IdOf(reply.GetRoot());
    const bool edits = Below(Recorded(request), {"tparams", "elid"}) || !SentValue(request, "elid").empty();
    if (!IsModifying(request) || edits || id.empty() || !reply.GetNode("/doc/ok")) return;
    const auto object = log.GetRoot().AppendChild("object");
    object.SetProp("action", request.GetProp("action")).SetProp("elid", id).SetProp("plid", SentValue(request, "plid"));
    object.SetNotEmptyProp("name", SentValue(request, "name"));  // lists take that for the id too
  }
  log.Save(ObjectLog);
}

void ObjectLogger::DeleteAllObjects() const {
  if (!delete_enabled || manager.empty() || !axo_file::Exists(ObjectLog)) return;
  const Xml log = LoadLog();
  const auto objects = log.GetNodes("//object");
  for (size_t left = objects.size(); left > 0; --left) {
    const auto object = objects[left - 1];
    const std::string plid = object.GetProp("plid");
    const std::string query =
        "func=" + DeletionOf(object.GetProp("action")) + "&elid=" + Encode(object.GetProp("elid"));
    try {
      Ask(manager, query + (plid.empty() ? "" : "&plid=" + Encode(plid)));
    } catch (const axo_err::Error& error) {
      // What is missed has gone with its owner.
      if (error.type() != "missed") {
        print->Err("\t\tClean up " + query + ": " + error.what());
        continue;
      }
    }
    object.Unlink();
    log.Save(ObjectLog);
  }
  if (!log.GetNode("//object")) axo_file::RemoveFile(ObjectLog);
}

void EnvLogger::DeleteFileObjects() const {
  axo_file::RemoveFile(EnvironmentFile);
}

void StashDeleteObjects(const Xml& test) {
  const Xml deletions;
  // Without these they would go to the default manager, as nobody.
  for (const char* name : {"manager", "username"})
    deletions.GetRoot().SetNotEmptyProp(name, test.GetRoot().GetProp(name));
  for (const auto& request : test.GetNodes("//request"))
    if (IsDeletion(request)) deletions.GetRoot().AppendChild(request.Clone());
  deletions.Save(std::string(DeletionFile));
}

std::string FindLastCreatedObject(const Xml& reply) {
  int last = 0;
  for (const auto& id : reply.GetNodes("//elem/id[1]")) last = std::max(last, static_cast<int>(str::Int(id.Str())));
  return std::to_string(last);
}

void CheckDelete(const XmlNode& request, const std::string& manager) {
  if (!request.FindNode("params")) return;
  const std::string id = SentValue(request, "elid");
  std::cout << "\t\tCheck deleted object with id: " << id;
  const Xml list = SimpleRequest{manager}.Query(request.Clone(), "func=" + WithoutLastWord(request.GetProp("action")));
  const auto metadata = list.GetNode("/doc/metadata");
  if (!metadata || !list.GetNode("/doc/elem[" + metadata.GetProp("key") + "=" + Quoted(id) + "]")) return print->Ok("");
  if (request.GetProp("generated") == "yes") return print->Err("");
  const auto recorded = Recorded(request);
  if (recorded.FindNode("error") || recorded.FindNode("warning"))
    print->Ok(print->line_break + "during the removal of an error occurs, the object is found after removal");
  else
    print->Err(print->line_break + "error does not occur during the removal of the object, found after removal");
}

void RunRemoteDependTest(const XmlNode& request, const std::string& query) {
  const RemotePanel panel(request);
  std::cout << request.GetProp("id") << "\tRUN REMOTE TEST " << GetValueFromQuery(Decode(query), "elid") << " ON "
            << panel.url;
  panel.Query(query + "&runasdepend=yes");
  print->Ok("");
}

void DeleteRemoteObjects(const XmlNode& request) {
  RemotePanel(request).Query("func=test.lazydelete&del_depend_objects=yes&sok=ok");
}

}  // namespace apiprobe
