#pragma once
#include <core/backup/metadata/query.h>
#include <tvoapi/session.h>

#include <functional>
#include <string>

namespace backup2 {

/// Lists one thing for an older backup. What somebody deletes meanwhile is left out: else nobody's would be saved.
void ListUnlessGone(tvo_api::Session& ses, const std::function<void()>& list);

/// What "restore.TYPE" puts back out of an older backup. Others could have written what stands in it, and so its forms
/// come from the customer whose it is, with what an administrator may add: as out of a newer backup.
class OldPart {
 public:
  /// An administrator answers for it, unless the request says "for_admin=off". Throws axo_err::Missed when its owner is
  /// no customer.
  explicit OldPart(const tvo_api::Session& ses);
  /// In the name of an administrator; nobody stands for the panel itself.
  OldPart(const tvo_api::Session& ses, const std::string& caller);

  /// Whose part the request brings. Zones have him under another name.
  static std::string Owner(const tvo_api::Session& ses) { return ses.Param(ses.Has("owner") ? "owner" : "user"); }

  /// Puts `fields` back as the object `key` of a list, by the same steps as out of a newer backup. `above` says below
  /// what that list stands, and `form` takes it, or "LIST.edit". Returns that form's answer, or throws why it isn't
  /// taken. What it had to come without, or with instead, is in the reply's "refused".
  axo_xml::Xml Restore(tvo_api::Session& ses, const std::string& list, const std::string& key,
                       const StringMap& above = {}, const std::string& form = "");
  /// Calls a function with `fields`, or with others. Throws its error.
  axo_xml::Xml Send(const std::string& func);
  axo_xml::Xml Send(const std::string& func, const StringMap& params);
  /// Leaves out PHP versions that the form doesn't offer, so that the server's own is used. Returns a line for each.
  std::string DropVersions(const axo_xml::Xml& form, const StringVector& names);
  /// Whether one of the caller's lists has such a row.
  bool Has(const std::string& list, const std::string& key);

  StringMap fields;  // the request's, without "elid" and "plid"

 private:
  tvopriv_action_metadata::Query panel_;
};

}  // namespace backup2
