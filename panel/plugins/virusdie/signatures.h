#pragma once
#include <plugins/virusdie/virusdie.h>

#include <string>

namespace tvopriv_virusdie {

/// Files that were sent to the vendor as samples, and what he says of them.
class Virusdie::VDSignatures : public Below<tvo_api::StdListAction> {
 public:
  explicit VDSignatures(const Virusdie* list);
  void List(tvo_api::Session& ses) const override;
  void Del(tvo_api::Session& ses, const std::string& id) const override;

  /// Sends a file of the user's home and notes it at once. Throws axo_err::Exists for one that was sent already,
  /// axo_err::Missed and errors of type "virusdie_signature" for what can't be sent, "virusdie_query" when the vendor
  /// refuses.
  static void SendSignature(const UserCursor& owner, const std::string& path, const std::string& type);
  /// Whose group a file or folder has. Throws axo_err::Access when the caller may not reach it.
  static UserCursor GetUserByFilePath(const tvo_api::Session& ses, const std::string& path);
  /// The kinds of samples, as a form's choices.
  static void ShowTypes(tvo_api::Session& ses);

  class VDSRefresh;
  class VDSFileaxo;
  class VDSFileTree;
};

void MakeFileTree(const Virusdie::VDSignatures* list);

}  // namespace tvopriv_virusdie
