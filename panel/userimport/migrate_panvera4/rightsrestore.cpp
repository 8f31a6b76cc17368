#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <map>

#include "messages.h"
#include "restorers.h"

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

/// Users share a group of rights for functions that are allowed only to some, and another for those denied to some.
struct Group {
  std::string name;
  bool closed;           // it begins with no right at all
  const char* function;  // what a row does in it
};
const Group allowing = {"denyall_group_user", true, "func=userrights.resume"};
const Group denying = {"allowall_group_admin", false, "func=userrights.suspend"};

class Restorer {
 public:
  Restorer(axo_client::Client& panel, Done& done) : panel_(panel), done_(done) {
    for (const auto& user : panel.Query("func=user").elems()) users_.insert(user.Text("name"));
    for (const auto& admin : panel.Query("func=admin").elems()) admins_[admin.Text("name")] = admin.Text("level");
  }

  void Restore(const std::string& function, const std::string& action, const StringSet& names) {
    if (action == "allow") return;
    for (const auto& name : names) {
      if (action == "part_allow") {
        Join(allowing, function, name);
      } else if (action == "part_deny") {
        Join(denying, function, name);
      } else if (users_.contains(name)) {
        Try("right " + name + " " + function, "Error denying '" + function + "' to '" + name + "'", [&] {
          panel_.Query("func=userrights.suspend", StringMap{{"plid", name}, {"elid", function}});
        });
      }
    }
  }

  int errors() const { return errors_; }

 private:
  void Join(const Group& group, const std::string& function, const std::string& name) {
    const auto admin = admins_.find(name);
    const bool isAdmin = admin != admins_.end();
    // A group takes its level from its first member: an account that is gone has none to give.
    if (name == "root" || (isAdmin ? admin->second == "30" : !users_.contains(name))) return;
    if (!Make(group, name, isAdmin ? "level_29" : "level_16")) return;
    Try("right " + group.name + " " + name + " " + function,
        "Error restoring the right to '" + function + "' of '" + name + "'", [&] {
          panel_.Query(group.function, {{"plid", "#" + group.name}, {"elid", function}, {"sok", "ok"}});
          panel_.Query("func=userrights.group.users.resume", {{"plid", group.name}, {"elid", name}, {"sok", "ok"}});
        });
  }

  /// Once for each group. Without it none of its rights can be set: they wait for the next import.
  bool Make(const Group& group, const std::string& member, const std::string& level) {
    const auto [made, isNew] = made_.emplace(group.name, false);
    if (!isNew) return made->second;
    const std::string message = "Error creating userrights group named '" + group.name + "'";
    made->second = Try("group " + group.name, message, [&] {
      panel_.Query("func=userrights.group.edit", {{"atype", "atinhereted"},
                                                  {"default", "off"},
                                                  {"sok", "ok"},
                                                  {"user", member},
                                                  {"name", group.name},
                                                  {"level", level}});
    });
    if (made->second && group.closed)
      made->second = Try("group " + group.name + " closed", message, [&] {
        StringList functions;
        for (const auto& row : panel_.Query("func=userrights&elid=?", "#" + group.name).elems())
          functions.push_back(row.Text("name"));
        panel_.Query("func=userrights.suspend",
                     {{"plid", "#" + group.name}, {"elid", str::Join(functions, ", ")}, {"sok", "ok"}});
        OutLogError(
            "Members of the group '%s' have no functions but those that Panvera 4 allowed to them by name. Please "
            "check it",
            group.name.c_str());
      });
    return made->second;
  }

  template <class Work>
  bool Try(const std::string& step, const std::string& message, const Work& work) {
    try {
      done_.Once(step, work);
      return true;
    } catch (const axo_err::Error& error) {
      ++errors_;
      OutLogError("%s\n%s\n", message.c_str(), error.what());
      return false;
    }
  }

  axo_client::Client& panel_;
  Done& done_;
  StringSet users_;
  StringMap admins_;  // and their levels
  std::map<std::string, bool> made_;
  int errors_ = 0;
};

}  // namespace

int UserRightsRestore(const axo_xml::Xml& store, axo_client::Client& panel, Done& done) {
  const auto rows = store.GetNodes("/doc/data[@type='custom' and @name='userrights']/elem");
  if (!rows) return 0;
  Restorer restorer(panel, done);
  for (const auto& row : rows) {
    const std::string function = row.Text("name"), action = row.Text("action"), users = row.Text("users");
    AXO_DEBUG(logger, "NAME: %s", function.c_str());
    AXO_DEBUG(logger, "ACTION: %s", action.c_str());
    AXO_DEBUG(logger, "USERS: %s", users.c_str());
    // A function that is gone has no right to it; a closed group made for it would take all the others.
    if (!function.empty()) restorer.Restore(function, action, str::Split<StringSet>(users, " "));
  }
  return restorer.errors();
}

}  // namespace migrate
