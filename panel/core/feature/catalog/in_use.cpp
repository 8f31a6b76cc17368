/*
 * Hooks a check in front of the actions that change or remove features. It works out which
 * packages would be on afterwards, by the same Outcome that applies wishes, and throws if none of
 * the kept ones would remain while somebody uses them. Errors of Outcome itself, such as an unmet
 * need, pass through.
 */
#include "in_use.h"

#include <libaxo/axostr.h>
#include <tvoapi/action.h>

#include <algorithm>

#include "change.h"

namespace tvo_features {
namespace {

constexpr size_t NamesShown = 5;

class EventKeep : public tvo_api::Event {
 public:
  EventKeep(const std::string& action, const StringSet& packages, std::function<StringVector()> users)
      : Event(action, "keep." + str::Join(packages, "."), After, ""), packages_(packages), users_(std::move(users)) {}

  void BeforeExecute(tvo_api::Session& ses) const override {
    const bool group = ses.action.type() == "group";
    // A form that is only being opened changes nothing. A group operation acts without being
    // submitted as a form.
    if (!group && !ses.IsSubmitted()) return;
    const Catalog catalog;
    const StringSet before = catalog.On();
    const auto kept = std::ranges::find_first_of(packages_, before);
    if (kept == packages_.end()) return;
    const StringSet after =
        Outcome(catalog, group ? RemovalWishes(catalog, ses.Param("elid")) : FormWishes(catalog, ses));
    // One survivor is enough: with httpd and nginx kept, nginx may replace httpd. `users_` is
    // called only after this, when the last one would go.
    if (std::ranges::find_first_of(packages_, after) != packages_.end()) return;

    StringVector users = users_();
    if (users.empty()) return;
    if (users.size() > NamesShown) {
      users.resize(NamesShown);
      users.push_back("…");
    }
    throw axo_err::Error("feature", "in_use", catalog.Find(*kept)->dispname).add_param("users", str::Join(users, ", "));
  }

 private:
  const StringSet packages_;
  const std::function<StringVector()> users_;
};

}  // namespace

void KeepWhileInUse(const StringSet& packages, std::function<StringVector()> users) {
  for (const char* action : {"feature.edit", "feature.suspend"}) new EventKeep(action, packages, users);
}

}  // namespace tvo_features
