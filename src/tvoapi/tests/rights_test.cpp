/*
 * Checks the rights kept in the configuration files: which rule decides, and whether the answer
 * holds for direct calls, calls on behalf of another user (su) and internal calls. Rules are
 * written as files, set by functions or changed through the userrights pages, and then read back
 * as numbers or tried out on the sites functions. These work on a single record, Sites::site,
 * which the tests also change directly. The later tests cover who may change whose rights, and
 * what becomes of them when a user is renamed or deleted.
 */
#include "rightskit.h"

using namespace rightskit;
using namespace tvo_api;
using testkit::Caught;
using testkit::WriteFile;

namespace {

TVO_MODULE(rightskit, "") {
  rightskit::MakeFunctions();
}

// The lines go in unchanged before the closing brace, so each needs its own tab and line end. The
// level is 16 unless the caller replaces it in the text.
std::string Group(const std::string& id, const std::string& lines) {
  return "Group " + id + " {\n\tName \"" + id + "\"\n\tLevel 16\n" + lines + "}\n";
}
const std::string Off = "\tDisabled on\n";

// Replaces the whole file of the subject, so it holds one rule at a time. Without lines the block
// allows the function; with Off it denies it.
void Rights(const std::string& subject, const std::string& func, const std::string& lines) {
  WriteFile("var/userconf/panvera." + subject, "FunctionAccess \"" + func + "\" {\n" + lines + "}\n");
}

// ---- Who decides

TEST_F(RightsTest, TheNearestRuleDecides) {
  // The answer is a sum. The lowest three bits are the rights, 16 marks a rule for this very
  // function, and 32 that only the policy decided: 39 = 7 + 32. Further on, 8 marks a rule from a
  // group and 64 one that also covers the functions below.
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites.edit"), 39);
  SetFuncAccess("cid", "sites", 0);
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites"), 16);
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites.edit"), 39) << "the rule isn't for the functions below";
  SetFuncAccess("cid", "sites", AccessInherit);
  // Denied from above: no rights, and no 16, since the rule belongs to sites.
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites.edit"), 0);
  SetFuncAccess("cid", "sites.edit", 7);
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites.edit"), 7 + 16);
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites.edit.more"), 0) << "from two levels above";
  // An 8 leaves the decision to others, so the policy answers again with 39.
  SetFuncAccess("cid", "sites", 8);
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites"), 39);
}

TEST_F(RightsTest, ANewPolicyDropsTheOldRules) {
  SetFuncAccess("cid", "sites", 0);
  // The policy is the same as before, so the rule for sites stays. Only a real change drops it, as
  // the 32 below shows.
  SetAccessPolicy("cid", true);
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites"), 16) << "nothing new";
  SetAccessPolicy("cid", false);
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites"), 32);
  SetFuncAccess("cid", "sites", 71);
  // 64 + 16 + 7 = 87, a rule of its own that also covers the functions below.
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites"), 87);
  SetAccessPolicy("cid", true);
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites"), 39);
}

// A group reaches the members it names or, with Default on, the users of its level; an Owner
// narrows that to his own users, so bob's group leaves out eve.
TEST_F(RightsTest, GroupsReachTheirMembersOrAllTheirLevel) {
  Rights("#f1", "sites", Off);
  const struct {
    const char* group;
    const char* denied;
  } cases[] = {{"\tMember cid\n", "cid"},
               {"\tDefault on\n\tMember ann\n", "cid dan eve"},
               {"\tDefault on\n\tOwner bob\n", "cid dan"},
               {"\tDefault on\n\tOwner nobody\n", ""}};
  for (const auto& c : cases) {
    WriteFile("etc/panvera.conf", Group("f1", c.group));
    std::string denied;
    for (const auto& [name, account] : accounts)
      if (GetFuncAccess(name, account.level, "sites") == 64 + 16 + 8) str::inpl::Append(denied, name, " ");
    EXPECT_EQ(denied, c.denied) << c.group;
  }
  // Their own rules go before those of groups, and earlier groups before later ones.
  WriteFile("etc/panvera.conf", Group("f1", "\tMember cid\n\tMember dan\n") + Group("f2", "\tMember cid\n"));
  Rights("#f2", "sites", "");
  Rights("dan", "sites", "");
  // Here f1 denies and f2 allows, and f1 comes first in the file. For dan the same f1 loses to his
  // own file, so his sum has no 8.
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites"), 64 + 16 + 8);
  EXPECT_EQ(GetFuncAccess("dan", 16, "sites"), 7 + 16 + 64);
}

// For fields 8 again marks a group, and 16 the user's own setting. The owner field is set in both
// places and the user's wins, 1 + 16; domain is known only to the group, 3 + 8. The group's
// #default of 0 takes the rights from the fields not named.
TEST_F(RightsTest, FieldsFollowTheUserThenHisGroups) {
  FieldAccessList list;
  GetFieldAccess("cid", 16, "sites", list);
  EXPECT_EQ(list.access, 7);
  EXPECT_TRUE(list.fields.empty());

  SetFuncAccess("cid", "sites", 0);
  SetFieldAccess("cid", "sites", "owner", AccessRead);
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites") & 7, 7) << "who has rights to fields may use the function";
  WriteFile("etc/panvera.conf", Group("f1", "\tMember cid\n"));
  SetFieldAccess("#f1", "sites", "owner", 0);
  SetFieldAccess("#f1", "sites", "domain", 3);
  SetFieldAccess("#f1", "sites", "#default", 0);
  GetFieldAccess("cid", 16, "sites", list);
  EXPECT_EQ(list.access, 8 + 32);
  EXPECT_EQ(list.fields, (std::map<std::string, int>{{"domain", 3 + 8}, {"owner", 1 + 16}}));
}

// ---- On every road

TEST_F(RightsTest, ADeniedFunctionIsDeniedEverywhereAtOnce) {
  const char* const calls[] = {"sites", "sites.edit", "sites.delete"};
  for (const char* func : calls) EXPECT_NO_THROW(Ask("cid", func, "elid=a.example")) << func;
  // inherit=on carries the denial to sites.edit and sites.delete, which get no rule of their own.
  Ask("bob", "userrights.edit", "sok=ok&plid=cid&elid=sites&access=deny&inherit=on");
  for (const char* func : calls) {
    EXPECT_EQ(Caught([&] { Ask("cid", func, "elid=a.example"); }), "access function") << func;
    EXPECT_EQ(Caught([&] { Ask("ann", func, "elid=a.example&su=cid"); }), "access function") << func << " on behalf";
    // An internal call doesn't throw here; the denial shows in a reply without the func attribute.
    EXPECT_FALSE(InternalCall(panelkit::Request(""), Who("cid"), func, "").GetNode("/doc[@func]")) << func << " inside";
    EXPECT_NO_THROW(Ask("dan", func, "elid=a.example")) << func;
  }
  Ask("bob", "userrights.resume", "plid=cid&elid=sites");
  EXPECT_NO_THROW(Ask("cid", "sites"));
}

TEST_F(RightsTest, AFieldWithoutRightsIsNeitherShownNorChanged) {
  SetFieldAccess("cid", "sites.edit", "owner", AccessRead);
  auto form = Ask("cid", "sites.edit", "elid=a.example");
  EXPECT_TRUE(form.GetNode("//input[@name='owner' and @readonly='yes']"));
  EXPECT_FALSE(form.GetNode("//input[@name='domain' and @readonly]"));
  // The forbidden value is dropped without an error, and the rest of the form is saved.
  Ask("cid", "sites.edit", "elid=a.example&sok=ok&domain=b.example&owner=eve");
  EXPECT_EQ(Sites::site["domain"], "b.example");
  EXPECT_EQ(Sites::site["owner"], "cid") << "the request was made by hand";
  Ask("dan", "sites.edit", "elid=a.example&sok=ok&domain=c.example&owner=eve");
  EXPECT_EQ(Sites::site["owner"], "eve");

  // A hidden field isn't in the browser's answer, and keeps its value all the same.
  SetFieldAccess("cid", "sites.edit", "owner", 0);
  form = Ask("cid", "sites.edit", "elid=a.example");
  // The field is still in the reply, marked with level 31. Its value goes only when HideFrom is
  // applied for this user.
  EXPECT_TRUE(form.GetNode("//field[@name='owner' and @level='31']"));
  HideFrom(Who("cid"), form);
  EXPECT_EQ(Texts(form, "/doc/domain | /doc/owner"), "c.example");
  Ask("cid", "sites.edit", "elid=a.example&sok=ok&domain=d.example");
  EXPECT_EQ(Sites::site["owner"], "eve");

  // For new records there is a right of its own.
  SetFieldAccess("cid", "sites.edit", "owner", AccessCreate);
  // Without an elid the form is for a new record, so the create right opens the field, which stays
  // closed for existing ones.
  EXPECT_FALSE(Ask("cid", "sites.edit").GetNode("//field[@name='owner' and @level]"));
  Ask("cid", "sites.edit", "sok=ok&domain=d.example&owner=dan");
  EXPECT_EQ(Sites::site["owner"], "dan");
}

// A column depends on two functions: the right in the list decides whether it is shown, the one in
// sites.edit whether it can be edited. So domain is visible but has no edit mark.
TEST_F(RightsTest, ColumnsFollowTheRightsToFields) {
  SetFieldAccess("cid", "sites", "owner", 0);
  SetFieldAccess("cid", "sites.edit", "domain", AccessRead);
  const auto list = Ask("cid", "sites");
  EXPECT_TRUE(list.GetNode("//col[@name='owner' and @level='31']"));
  EXPECT_TRUE(list.GetNode("//col[@name='domain' and not(@edit) and not(@level)]"));
  EXPECT_TRUE(Ask("dan", "sites").GetNode("//col[@name='domain' and @edit]"));
  HideFrom(Who("cid"), list);
  EXPECT_EQ(Texts(list, "/doc/elem/*"), "a.example");
}

TEST_F(RightsTest, AnImposedFilterHidesRecordsOnEveryRoad) {
  WriteFile("etc/panvera.conf", Group("f1", "\tOwner bob\n\tMember cid\n"));
  // The same checks run for a filter on the user and for one on his group, "#f1". The first must
  // be cleared at the end of its round, or it would hide a failure of the second.
  for (const std::string subject : {"cid", "%23f1"}) {
    const std::string page = "elid=sites&plid=" + subject;
    Ask("bob", "userrights.filter", "sok=ok&owner=cid&" + page);
    EXPECT_EQ(Texts(Ask("bob", "userrights.filter", page), "/doc/owner"), "cid");
    Sites::site["owner"] = "cid";
    const char* const calls[] = {"sites.edit", "sites.delete", "sites.suspend", "sites.notes"};
    EXPECT_EQ(Texts(Ask("cid", "sites"), "/doc/elem/domain"), "a.example");
    for (const char* func : calls) EXPECT_NO_THROW(Ask("cid", func, "elid=a.example")) << func;

    Sites::site["owner"] = "dan";
    // His own filter asks for just the record that the imposed one hides, and doesn't replace it.
    EXPECT_EQ(Texts(Ask("cid", "sites", "filter=on&owner=dan"), "/doc/elem/domain"), "");
    EXPECT_EQ(Texts(Ask("dan", "sites"), "/doc/elem/domain"), "a.example");
    for (const char* func : calls) {
      // A hidden record is reported as missing, not as forbidden.
      EXPECT_EQ(Caught([&] { Ask("cid", func, "elid=a.example"); }), "missed elid") << func;
      EXPECT_EQ(Caught([&] { Ask("ann", func, "elid=a.example&su=cid"); }), "missed elid") << func << " on behalf";
    }
    Ask("bob", "userrights.filter", "sok=ok&owner=&" + page);
    EXPECT_EQ(Texts(Ask("cid", "sites"), "/doc/elem/domain"), "a.example");
  }

  SetFuncAccess("cid", "sites", AccessInherit);
  Ask("bob", "userrights.filter", "sok=ok&owner=cid&elid=sites&plid=cid");
  SetFuncAccess("cid", "sites", AccessGroup);
  // The record still belongs to dan from the loop above, so the filter for cid leaves the list
  // empty.
  EXPECT_EQ(Texts(Ask("cid", "sites"), "/doc/elem/domain"), "") << "it was imposed while the list was closed to him";
}

TEST_F(RightsTest, NobodyMayDoMoreAsSomebodyElse) {
  EXPECT_NO_THROW(Ask("ann", "sites", "su=amy"));
  SetFuncAccess("ann", "sites.delete", 0);
  SetFieldAccess("ann", "sites.edit", "owner", AccessRead);
  panelkit::Commit();
  // Rights are not exchanged but combined: cid may delete, ann may not, so ann as cid may not
  // either.
  EXPECT_EQ(Caught([] { Ask("ann", "sites.delete", "elid=a.example&su=cid"); }), "access function");
  EXPECT_NO_THROW(Ask("amy", "sites.delete", "elid=a.example&su=cid"));
  Ask("ann", "sites.edit", "elid=a.example&sok=ok&domain=b.example&owner=eve&su=cid");
  // Her read-only right to owner follows her into the call as cid: the domain is saved and the
  // owner is not.
  EXPECT_EQ(Texts(Ask("ann", "sites"), "/doc/elem/*"), "b.example cid");
  EXPECT_EQ(Caught([] { Ask("ann", "sites", "su=amy"); }), "access user") << "she could free herself";
  // The other way round is allowed, since amy gains nothing by it.
  EXPECT_NO_THROW(Ask("amy", "sites", "su=ann"));

  Ask("amy", "userrights.filter", "sok=ok&owner=dan&elid=sites&plid=ann");
  // The filter on ann also holds while she acts as cid, whose record it hides; amy as cid still
  // sees it.
  EXPECT_EQ(Texts(Ask("ann", "sites", "su=cid"), "/doc/elem/domain"), "");
  EXPECT_EQ(Texts(Ask("amy", "sites", "su=cid"), "/doc/elem/domain"), "b.example");
  // A filter on the user list limits whom she may act as, and also whom she may name as the owner
  // of a new site.
  Ask("amy", "userrights.filter", "sok=ok&name=cid&elid=user&plid=ann");
  EXPECT_NO_THROW(Ask("ann", "sites", "su=cid"));
  EXPECT_EQ(Caught([] { Ask("ann", "sites", "su=dan"); }), "access user") << "whom she doesn't see";
  EXPECT_EQ(Caught([] { Ask("ann", "sites.edit", "sok=ok&domain=c.example&owner=dan"); }), "missed users");
}

// ---- The pages

TEST_F(RightsTest, NobodyReachesRightsThatAreNotHis) {
  const struct {
    const char *who, *subject, *object;
  } cases[] = {{"bob", "bob", "self"}, {"bob", "eve", "user"}, {"ann", "ann", "self"}};
  for (const auto& c : cases) {
    for (const char* func : {"userrights.suspend", "userrights.resume", "userrights.delete", "userrights.fields"})
      EXPECT_EQ(Caught([&] { Ask(c.who, func, "elid=sites&plid=" + std::string(c.subject)); }),
                "access " + std::string(c.object))
          << func;
  }
  EXPECT_EQ(Caught([] { Ask("cid", "userrights", "elid=dan"); }), "access function");

  EXPECT_EQ(Caught([] { Ask("ann", "userrights.resume", "plid=ann&elid=sites&su=amy"); }), "access self");

  // Those of a group are its members' own.
  WriteFile("etc/panvera.conf", Group("f1", "\tMember ann\n"));
  EXPECT_EQ(Caught([] { Ask("ann", "userrights.resume", "plid=%23f1&elid=sites"); }), "access self");
  EXPECT_EQ(Caught([] { Ask("ann", "userrights.group.users.suspend", "plid=f1&elid=ann"); }), "access self");
  // Once amy has taken her out, ann is no member, so the next check is about joining.
  EXPECT_NO_THROW(Ask("amy", "userrights.group.users.suspend", "plid=f1&elid=ann"));
  // Nor does she join one that allows her more.
  EXPECT_EQ(Caught([] { Ask("ann", "userrights.group.users.resume", "plid=f1&elid=ann"); }), "access self");
  WriteFile("etc/panvera.conf", str::Replace(Group("f2", ""), "16", "29"));
  EXPECT_EQ(Caught([] { Ask("ann", "userrights.group.edit", "sok=ok&elid=%23f2&default=on"); }), "access self");
  // The refusal comes before anything is written.
  EXPECT_EQ(testkit::ReadFile("etc/panvera.conf").find("Default"), std::string::npos);
  // Whom she freed could free her.
  EXPECT_NO_THROW(Ask("ann", "userrights.group.users.suspend", "plid=f2&elid=amy"));
  SetFuncAccess("ann", "sites", 0);
  panelkit::Commit();
  // The same call went through two steps earlier. What has changed is that ann now has a
  // restriction that amy lacks.
  EXPECT_EQ(Caught([] { Ask("ann", "userrights.group.users.suspend", "plid=f2&elid=amy"); }), "access group");
}

TEST_F(RightsTest, ThePageShowsTheMenuOfItsSubject) {
  Ask("bob", "userrights.suspend", "plid=cid&elid=sites");
  auto page = Ask("bob", "userrights", "elid=cid");
  EXPECT_EQ(Texts(page, "/doc/elem/name"), "sites user");
  EXPECT_EQ(Texts(page, "/doc/elem[name='sites']/*"), "sites Sites on off on off on on list off on");
  EXPECT_EQ(Texts(page, "/doc/plid"), "cid");
  EXPECT_EQ(Texts(page, "//msg[@name='title']"), "Access rights of a user");
  page = Ask("bob", "userrights", "plid=cid&elid=sites");
  EXPECT_EQ(Texts(page, "/doc/elem/name"), "sites.delete sites.edit user");
  EXPECT_EQ(Texts(page, "/doc/elem[name='sites.edit']/caption"), "Add,Edit");
  // One level down, plid grows to the path "cid/sites", the form in which the page takes it back
  // for changes below sites.
  EXPECT_EQ(Texts(page, "/doc/plid"), "cid/sites");
}

TEST_F(RightsTest, GroupsBelongToWhoMadeThem) {
  Ask("bob", "userrights.group.edit", "sok=ok&name=staff&level=level_16&user=cid");
  EXPECT_EQ(Texts(Ask("bob", "userrights.group"), "/doc/elem/key"), "#staff");
  EXPECT_EQ(Texts(Ask("ann", "userrights.group"), "/doc/elem/key"), "");
  EXPECT_EQ(Caught([] { Ask("ann", "userrights.group.edit", "elid=%23staff"); }), "access group");
  // The name is taken even for ann, who can't see the group.
  EXPECT_EQ(Caught([] { Ask("ann", "userrights.group.edit", "sok=ok&name=staff&level=level_16"); }), "exists group");
  EXPECT_EQ(Caught([] { Ask("bob", "userrights.group.edit", "sok=ok&name=boss&level=level_29"); }), "value level");

  Ask("bob", "userrights.group.users.resume", "plid=staff&elid=cid, eve");
  // The list names eve too, but she isn't bob's user, so only cid is switched on and she keeps the
  // 39 checked below.
  EXPECT_EQ(Texts(Ask("bob", "userrights.group.users", "elid=%23staff"), "/doc/elem/*"), "cid on dan off");
  Ask("bob", "userrights.suspend", "plid=%23staff&elid=sites");
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites"), 16 + 8);
  EXPECT_EQ(GetFuncAccess("eve", 16, "sites"), 39) << "not bob's";

  // Root's scripts read that file by its lines.
  Ask("bob", "userrights.group.edit", "sok=ok&elid=%23staff&desc=Ours%0D%0ABackendBind evil");
  // The line break in the description becomes a space. Kept as it was, the rest would stand in the
  // file as a directive of its own.
  EXPECT_EQ(Texts(Ask("bob", "userrights.group"), "/doc/elem/desc"), "Ours BackendBind evil");
  EXPECT_EQ(testkit::ReadFile("etc/panvera.conf").find("\nBackendBind"), std::string::npos);
}

TEST_F(RightsTest, GroupsThatDisagreeAboutAUserAreRefused) {
  WriteFile("etc/panvera.conf", Group("f1", "\tMember cid\n") + Group("f2", ""));
  Rights("#f1", "sites", Off);
  Rights("#f2", "sites", "");
  // One group denies the function and the other allows it, so joining is refused and the file
  // keeps its text.
  EXPECT_EQ(Caught([] { Ask("ann", "userrights.group.users.resume", "plid=f2&elid=cid"); }), "conflict function");
  EXPECT_EQ(testkit::ReadFile("etc/panvera.conf"), Group("f1", "\tMember cid\n") + Group("f2", ""));
  // His own rule settles it.
  Rights("cid", "sites", "");
  EXPECT_NO_THROW(Ask("ann", "userrights.group.users.resume", "plid=f2&elid=cid"));
}

// ---- Users come and go

TEST_F(RightsTest, RightsGoWithTheirUser) {
  WriteFile("etc/panvera.conf", Group("f1", "\tMember cid\n"));
  SetFuncAccess("cid", "sites", 0);
  WriteFile("var/userconf/panvera.cid.dashboard.xml", "<a/>");
  WriteFile("var/userconf/panvera.max", "Tips old\n");
  panelkit::Commit();
  // The rule, the membership and the dashboard file all move to the new name, although max already
  // has a file of his own.
  panelkit::Call(panelkit::User("", 31), "user.onrename", "user=cid&newname=max");
  EXPECT_EQ(GetFuncAccess("max", 16, "sites"), 16);
  EXPECT_EQ(GetFuncAccess("cid", 16, "sites"), 39);
  EXPECT_EQ(testkit::ReadFile("etc/panvera.conf"), Group("f1", "\tMember max\n"));
  EXPECT_TRUE(std::filesystem::exists("var/userconf/panvera.max.dashboard.xml"));
  // Called internally, the deletion takes effect only with the commit: until then the rule still
  // answers and the group still lists him.
  tvo_api::InternalCall("user.ondelete", "user=max");
  EXPECT_EQ(GetFuncAccess("max", 16, "sites"), 16) << "he is still there";
  EXPECT_EQ(testkit::ReadFile("etc/panvera.conf"), Group("f1", "\tMember max\n"));
  panelkit::Commit();
  EXPECT_EQ(GetFuncAccess("max", 16, "sites"), 39);
  EXPECT_EQ(testkit::ReadFile("etc/panvera.conf"), Group("f1", ""));
}

}  // namespace
