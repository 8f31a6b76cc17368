#include <tvoapi/action.h>
#include <tvoapi/xmlcache.h>

#include "panelkit.h"

using namespace tvo_api;

namespace {

struct Function : ConstAction {
  Function(const char* name, axo_access::AccessMask access) : ConstAction(name, access) {}
  void Execute(Session&) const override {}
};

TVO_MODULE(functions, "") {
  new Function("settings", axo_access::AccessRegistered);  // its page narrows that
  new Function("hello", axo_access::AccessAll);
}

TEST(Pages, NobodyGainsRightsWhenTheyCannotBePutTogether) {
  testkit::WriteFile("etc/xml/core_test.xml", "<axodata/>");
  testkit::WriteFile("sbin/xmlinstall", "#!/bin/sh\nexit 1\n");
  std::filesystem::permissions("sbin/xmlinstall", std::filesystem::perms(0755));
  std::filesystem::create_directory("var");
  SetAxoName("core");
  InitCoreModules();
  EXPECT_FALSE(GetAction("settings").Authorize(panelkit::User("cid", 16)));
  EXPECT_TRUE(GetAction("settings").Authorize(panelkit::User("ann", 29)));
  EXPECT_TRUE(GetAction("hello").Authorize(panelkit::User("cid", 16)));
  DeinitCoreModules();

  // One that builds on a broken one is built again when that is mended.
  const std::string pages = "var/.xmlcache/core/";
  testkit::WriteFile(pages + "list.xml", "<metadata><include name='base'/></metadata>");
  testkit::WriteFile(pages + "base.xml", "<metadata");
  EXPECT_ANY_THROW(GetMetadata("list"));
  testkit::WriteFile(pages + "base.xml", "<metadata><form/></metadata>");
  EXPECT_TRUE(GetMetadata("list").GetNode("/metadata/form"));
}

}  // namespace
