#pragma once
#include <libaxo/axotypes.h>
#include <tvoapi/action.h>

#include <functional>
#include <list>
#include <map>
#include <string>

/// Why a part of the panel is missing. Administrators read it on the page "notloaded".
namespace tvo_api {

struct NotLoadedDesc {
  std::string component;  // what failed, such as "apachectl"
  std::string details;    // what it said; may be empty
};

/// For the constructor of a module that is about to refuse its start. `name` is the function that it would have served;
/// the messages NAME_details and COMPONENT_details of "notloaded.show" tell what happened.
void AddNotLoaded(const std::string& name, const std::string& component, const std::string& details);
/// By name. It has no lock: it is written only while modules are made.
std::map<std::string, std::list<NotLoadedDesc>>& GetNotLoadedMap();

/// Throws axo_err::Error("notloaded") while one of these parts of the panel, by its function, didn't start; without
/// `parts`, any part. Whatever concerns all that a customer has must refuse then: it would pass over what only that
/// part knows.
void AssertLoaded(const StringSet& parts = {});

/// What a module has to know of a daemon from its own files or tools at the start, as `ask` returns it. A mistake there
/// mustn't hide from the panel what it manages: when `ask` throws, this is its last good answer under that name.
std::string LastGood(const std::string& name, const std::function<std::string()>& ask);

/// Makes the pages, and a function NAME.notloaded that leads to the report of each name. Until all parts start, nobody
/// can be deleted, suspended or resumed, and no certificate be deleted. The library calls it when all other modules are
/// made.
void NotLoadedInit();

/// Stands for a function that needs a plug-in, and leads to the plug-ins. With the option switched on nobody sees it.
class UselessPluginRedirect : public ConstAction {
 public:
  UselessPluginRedirect(const std::string& name, const std::string& option);
  bool CheckAccess(const Authen& who) const override;
  void Execute(Session& ses) const override;

 private:
  std::string option_;
};

}  // namespace tvo_api
