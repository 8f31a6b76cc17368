#include <web/tests/sites.h>

using Sites = web::tests::SitesOn<web::tests::NginxBeforeApache>;

#include <web/tests/site_cases.h>

namespace {

// nginx hands out a site's pictures and archives itself, but reads no .htaccess.
TEST_F(Sites, WhatApacheRefusesNginxDoesntHandOut) {
  Must("user.edit sok=ok elid=bob limit_webdomains= limit_ssl=on limit_cgi=on");
  AddSite("shop.example", "cgi=on");
  for (const std::string file : {"open/a.png", "a part/a.png", "a part/below/a.zip"})
    Put("shop.example", file, "Content");
  Put("shop.example", "a part/.htaccess", "Require all denied");
  EXPECT_THAT(Get("http://shop.example/open/a.png"), testing::HasSubstr("Content"));
  for (const std::string file : {"a%20part/a.png", "a%20part/below/a.zip"})
    EXPECT_THAT(Get("http://shop.example/" + file), testing::HasSubstr(" 403 ")) << file;
}

}  // namespace
