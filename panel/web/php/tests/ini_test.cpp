#include <gtest/gtest.h>
#include <web/php/ini.h>

namespace {

TEST(ServerIni, TakesTheValuesOfAUser) {
  const php::ServerIni server("[PHP]\n; a = 0\n a = 1 ; why\nab = 2\nextension=gd.so\n[Other]\na=3");
  EXPECT_EQ(server.MergeDotConf("a = 9\nnew = \"x;y\"\nextension = own.so\nextension = own.so\nextension = gd.so\n"
                                "[Ignored]\nab = 7\n"),
            "extension = own.so\n[PHP]\n; a = 0\n a = 9\nab = 2\nextension=gd.so\n[Other]\na = 9\n"
            "[PanVera]\nnew = \"x;y\"\n");
}

}  // namespace
