/*
 * Checks which packages a wish leads to: phpfpm brings nginx, php alone brings httpd, and both
 * together bring no second web server.
 */
#include <core/feature/catalog/change.h>
#include <kit/testkit.h>

#include <filesystem>

TEST(Outcome, BringsWhatIsNeededAndNoSecondWebServer) {
  const auto here = std::filesystem::current_path();
  // The catalog uses paths relative to the panel's directory.
  std::filesystem::current_path(testkit::PanelDir());
  const tvo_features::Catalog catalog;
  std::filesystem::current_path(here);
  const struct {
    StringVector wishes;
    StringSet names;
  } cases[] = {
      {{"+panvera-pkg-phpfpm"}, {"logrotate", "nginx", "php", "phpfpm"}},
      {{"+panvera-pkg-php", "+panvera-pkg-phpfpm"}, {"logrotate", "nginx", "php", "phpfpm"}},
      {{"+panvera-pkg-php"}, {"httpd", "logrotate", "php"}},
  };
  for (const auto& c : cases) EXPECT_EQ(Outcome(catalog, c.wishes), c.names);
}
