/*
 * Tests that the paragraph "url_node" is cut out of a notice in place, while the line breaks
 * around it stay. A text without the paragraph, or without a line break behind it, is left as it
 * is.
 */
#include <kit/testkit.h>
#include <tvocommonbase/email_notify.h>

TEST(Notices, HaveNoLineForAnAddressThatIsMissing) {
  const struct {
    const char *text, *left;
  } cases[] = {
      {"<p>Hello</p>\n<p id=\"url_node\">See __url__</p>\n<p>Bye</p>", "<p>Hello</p>\n\n<p>Bye</p>"},
      {"Hello <p id=\"url_node\">See __url__</p>",
       "Hello <p id=\"url_node\">See __url__</p>"},  // nothing ends the line
      {"<p>Hello</p>\n", "<p>Hello</p>\n"},
  };
  for (const auto& c : cases) {
    std::string text = c.text;
    tvo_api::email_notify::RemoveUrlNode(text);
    EXPECT_EQ(text, c.left);
  }
}
