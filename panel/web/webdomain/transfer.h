#pragma once
#include <tvocommonbase/datapass/executor.h>
#include <web/webdomain/action_webdomain.h>

#include <string>

namespace tvopriv_action_webdomain {

/// Gives a site to another user. Its folder is copied while it still works for the old owner, and keeps its place
/// within the home. The commit puts the copy there and serves the site anew, with as much as the new owner may use.
class PassWebDomainEvent : public datapass::EventProcessDatapass {
 public:
  PassWebDomainEvent() : EventProcessDatapass("webdomain") {}

  datapass::PassResult Process(Session& ses, const DatapassParams& params) const override;
  datapass::PassResult OnCommit(Session& ses, const DatapassParams& params) const override;
  datapass::PassResult OnRollback(Session& ses, const DatapassParams& params) const override;
  datapass::PassResult CheckProcessing(Session& ses, const DatapassParams& params) const override;
  void CancelProcessing(Session& ses, const DatapassParams& params) const override;
  std::string GetRelPath(Session& ses, const DatapassParams& params) const override;
  void OnCopied(const DatapassParams& params, const std::string& relpath,
                const axo_file::safe::Folder& copy) const override;
  datapass::PassResult OnLeave(Session& ses, const DatapassParams& params) const override;

 private:
  /// The site's folder below its owner's home. Throws axo_err::Access when it lies elsewhere, or is the home.
  static std::string GetWebDomRelPath(const SiteCursor& site);
};

}  // namespace tvopriv_action_webdomain
