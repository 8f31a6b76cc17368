/*
 * Checks merges as tables of a live text, a template, the values before and after, and the text
 * that should result. Check runs each case three times: on a fresh parser, on that same parser
 * again and on a parser that reads the result, so a case also proves that a repeated save changes
 * nothing. The tests at the end cover what doesn't fit a table: very long lines and a parser that
 * is kept over several merges.
 */
#include "merge.h"

#include <kit/testkit.h>
#include <libaxo/axostr.h>

namespace {

/// Texts have "|" for a line feed; indentation isn't compared.
struct Case {
  const char* shows;
  std::string live;
  std::string text;
  // A name that is missing here or in the next map is null on that side.
  StringMap before;
  StringMap after;
  std::string merged;
};

std::string Lines(const std::string& text) {
  return str::Replace(text, "|", "\n");
}

// Only tabs are dropped, so blanks inside a line still have to match.
std::string Flat(const std::string& text) {
  return str::Replace(text, {{"\n", "|"}, {"\t", ""}});
}

void Check(const std::string& type, const std::vector<Case>& cases) {
  for (const auto& c : cases) {
    axo_template::ParserTemplate parser(axo_template::GetConfigType(type, Lines(c.live)));
    const std::string merged = Merge(parser, Lines(c.text), c.before, c.after);
    EXPECT_EQ(Flat(merged), c.merged) << c.shows;
    // The old values are given once more although the configuration already holds the new ones, so
    // finding a line mustn't depend on the old value being there.
    EXPECT_EQ(Merge(parser, Lines(c.text), c.before, c.after), merged) << c.shows << ", by the same parser again";
    // The first parser kept its index up to date through the edits; this one builds it from the
    // text. Both have to lead to the same lines.
    EXPECT_EQ(Merge(type, merged, Lines(c.text), c.before, c.after), merged) << c.shows << ", read again";
  }
}

// NO is never set in these tests, so the branch is off and its lines are taken out of the live
// text. That differs from leaving them out of the template, which keeps them.
std::string Off(const std::string& lines) {
  return "{% if $NO %}|" + lines + "|{% endif %}";
}

}  // namespace

// clang-format off
TEST(Merge, ApacheLines) {
  // A placeholder in square brackets isn't part of what a line is found by: "Timeout [% $T %]"
  // finds "Timeout 45" and makes it 30. "Limit 30" has no placeholder and is looked for as it
  // stands, so it doesn't find "Limit 45" and is added below it.
  Check("Apache", {
      {"only sections are touched, and empty lines go",
       "# mine||Listen 81|<A>|Mine 1|</A>|", "Listen 80|<B>|b|<C>|c|</C>|<D>|d|</D>|e|</B>", {}, {},
       "# mine|Listen 81|<A>|Mine 1|</A>|<B>|b|<C>|c|</C>|<D>|d|</D>|e|</B>"},
      {"a value is put back, a plain line stands beside its edit",
       "<A>|Timeout 45|Limit 45|</A>", "<A>|Timeout [% $T %]|Limit 30|</A>", {{"T", "30"}}, {{"T", "30"}},
       "<A>|Timeout 30|Limit 45|Limit 30|</A>"},
      {"a comment survives whole",
       "<A>|KeepAlive On # fast # really|</A>", "<A>|KeepAlive {% $K %}|</A>", {{"K", "On"}}, {{"K", "Off"}},
       "<A>|KeepAlive Off# fast # really|</A>"},
      {"a mark inside a value is no comment",
       "<A>|ErrorDocument 404 \"/a #b\"|ServerAdmin a#b@c|</A>", "<A>|ErrorDocument 404 \"[% $U %]\"|ServerAdmin [% $U %]|</A>",
       {}, {{"U", "/c"}}, "<A>|ErrorDocument 404 \"/c\"|ServerAdmin /c|</A>"},
      {"constant directives are found by name",
       "<A>|SSLProtocol all|php_admin_value a 1|php_admin_value b 1|</A>", "<A>|SSLProtocol TLSv1.3|php_admin_value b 2|</A>", {}, {},
       "<A>|SSLProtocol TLSv1.3|php_admin_value a 1|php_admin_value b 2|</A>"},
      {"a line without its variable stays, unless its branch is off",
       "<A>|a 1|b 1|</A>", "<A>|a [% $X %]|" + Off("b [% $X %]") + "|</A>", {{"X", "1"}}, {}, "<A>|a 1|</A>"},
  });
}

TEST(Merge, ApacheSections) {
  // A section is found by its start line with the old values and gets the new ones, so "<V 1>"
  // becomes "<V 2>" and keeps "Mine". ServerAlias lines are replaced as a group at the place of
  // the first one, while Options are joined word by word: +A in the file and +B in the template
  // give "+A +B".
  Check("Apache", {
      {"a new address and new aliases at once",
       "<V 1>|ServerAlias a|Mine|<D>|Options +A|</D>|ServerAlias b|</V>|End", "<V {% $IP %}>|ServerAlias [% $N %]|<D>|Options +B|</D>|</V>",
       {{"IP", "1"}, {"N", "a"}}, {{"IP", "2"}, {"N", "c"}}, "<V 2>|ServerAlias c|Mine|<D>|Options +A +B|</D>|</V>|End"},
      {"a section goes with all in it, under its old name",
       "<V 1>|a|<D>|Mine|</D>|</V>|<V 1:443>|a|</V>", Off("<V [% $IP %]>|a|</V>"), {{"IP", "1"}}, {}, "<V 1:443>|a|</V>"},
      {"what stands between two of one name stays",
       "<D>|a|</D>|<E>|e|</E>|<D>|b|</D>", Off("<D>|a|</D>") + "|<E>|f|</E>", {}, {}, "<E>|e|f|</E>"},
      {"a section without a name leaves its parent alone",
       "<V>|a|</V>", "<V>|" + Off("<D {% $X %}>|a|</D>") + "|<E {% $X %}>|<F>|f|</F>|</E>|b|</V>", {}, {}, "<V>|a|b|</V>"},
      {"an emptied section goes, one with a comment stays",
       "<D>|Options +A|</D>|<E>|# mine|</E>", "<D>|" + Off("Options +A") + "|</D>", {}, {}, "<E>|# mine|</E>"},
      {"a file that breaks off",
       "</X>|<V>|<D>|d|</D>", "<V>|" + Off("<D>|</D>") + "|ServerAlias a|b|</V>", {}, {}, "</X>|<V>|ServerAlias a|b|</V>"},
      {"options come together on one line",
       "<D>|Options +A|Options +B +A|x|</D>", "<D>|" + Off("Options +A|x") + "|Options -A|</D>", {}, {}, "<D>|Options +B -A|</D>"},
      {"a group goes whole",
       "<V>|DirectoryIndex a|x|DirectoryIndex b|ServerAlias c|</V>", "<V>|" + Off("DirectoryIndex [% $I %]") + "|ServerAlias [% $N %]|</V>",
       {}, {{"N", ""}}, "<V>|x|</V>"},
  });
}

TEST(Merge, Nginx) {
  const std::string plain = "server {|server_name a b;|x;|}";
  // It has the same names as the plain block, and only its ssl line tells the two apart. In the
  // third case the plain block goes and the template's block with "ssl on" is merged into this
  // one.
  const std::string tls = "server {|server_name a b;|ssl_prefer_server_ciphers on;|x;|}";
  // The closing brace is left to each case, which can put more lines before it.
  const std::string named = "server {|server_name {% $NAME %} [% $ALIASES %];|";
  Check("Nginx", {
      {"a block is found without old aliases",
       plain + "|" + tls, named + "}", {{"NAME", "a"}}, {{"NAME", "a"}, {"ALIASES", "c"}}, "server {|server_name a c;|x;|}|" + tls},
      {"a block follows its name",
       plain, named + "}", {{"NAME", "a"}, {"ALIASES", "b"}}, {{"NAME", "n"}, {"ALIASES", "b"}}, "server {|server_name n b;|x;|}"},
      {"the plain block goes without its twin",
       plain + "|" + tls, Off("server {|server_name a|}") + "|server {|server_name a|ssl on;|x;|}", {}, {},
       "server {|server_name a b;|ssl_prefer_server_ciphers on;|x;|ssl on;|}"},
      {"the administrator's blocks stay his",
       "server {|listen 1;|}|" + plain + "|server {|server_name a;|listen 2;|}", "server {|server_name a|listen [% $L %];|}", {}, {{"L", "3"}},
       "server {|listen 1;|}|server {|server_name a b;|x;|listen 3;|}|server {|server_name a;|listen 2;|}"},
      {"blocks with a comment or its mark in their start line",
       "s { # a # b|location ~ (?:#.*#)$ {|deny all;|} # end|}", "s {|location \"{% $P %}\" {|y;|}|}", {}, {{"P", "/a #b"}},
       "s { # a # b|location ~ (?:#.*#)$ {|deny all;|} # end|location \"/a #b\" {|y;|}|}"},
      {"braces make a block, wherever they stand",
       "server { server_name a;|location ^~ /a {|deny all; }|location /b { allow 1; # \"{\"|deny \"}{\"; } location /c { return 204; }|"
       "location /d { return 204; }|}", named + "x;|}", {{"NAME", "a"}}, {{"NAME", "a"}, {"ALIASES", "b"}},
       "server {|server_name a b;|location ^~ /a {|deny all;|}|location /b {|allow 1; # \"{\"|deny \"}{\";|}|location /c {|return 204;|}|"
       "location /d { return 204; }|x;|}"},
      {"a directive isn't the beginning of another one",
       "s {|charset_types text/xml;|charset off;|ssi_types a;|}", "s {|charset [% $C %];|" + Off("ssi on;") + "|}", {}, {{"C", "utf-8"}},
       "s {|charset_types text/xml;|charset utf-8;|ssi_types a;|}"},
      {"a block with a value in its start line goes whole",
       "s {|location /a {|y;|}|x;|}", "s {|" + Off("location [% $P %] {|}") + "|}", {}, {{"P", "/a"}}, "s {|x;|}"},
      {"a line for each address, in place of all others",
       "s {|listen 80;|x;|listen 81;|}", "s {|listen [% $L %] ssl http2;|}", {}, {{"L", "1.2.3.4:443 [2001:DB8::1]:443 1.2.3.5"}},
       "s {|listen 1.2.3.4:443 ssl http2;|listen [2001:db8::1]:443 ssl http2;|listen 1.2.3.5 ssl http2;|x;|}"},
      {"fixed listen lines come and go one by one",
       "s {|listen *:80; # mine|listen 1.2.3.4:80;|listen 1.2.3.4:8080;|}", "s {|listen *:80;|listen unix:/a;|" + Off("listen 1.2.3.4:80 5.6.7.8:80;") + "|}", {}, {},
       "s {|listen *:80; # mine|listen 1.2.3.4:8080;|listen unix:/a;|}"},
  });
}
// clang-format on

TEST(Merge, ManyAliasesAreSpreadOverLinesAndRemovedAgain) {
  // The current length goes into each name and makes it unique: "last" has 4 characters, so the
  // first is name4.example.com, and with its blank that makes 22 for the next.
  std::string aliases = "last";
  while (aliases.size() < 10'000) aliases.insert(0, "name" + str::Str(aliases.size()) + ".example.com ");
  const StringMap values = {{"N", aliases}};
  const std::string line = "ServerAlias {% $N %}";

  const std::string merged = Merge("Apache", "<V>\nx\n</V>", Lines("<V>|" + line + "|</V>"), {}, values);
  const auto lines = str::Split<StringVector>(merged, "\n");
  // The section's two frame lines, "x", and three lines for a little over 10,000 characters of
  // names.
  ASSERT_EQ(lines.size(), 6u);
  // The sizeof counts the terminating zero as well, so a line may have 4096 + 12 = 4108
  // characters.
  for (const auto& piece : lines) EXPECT_LE(piece.size(), 4096 + sizeof "ServerAlias");
  // Taking out the line breaks with their directive name must give back the one long list, so no
  // name was lost, cut or moved.
  EXPECT_EQ(str::Replace(merged, "\n\tServerAlias", ""), "<V>\nx " + aliases + "\n</V>");
  EXPECT_EQ(Flat(Merge("Apache", merged, Lines("<V>|" + Off(line) + "|</V>"), values, values)), "<V>|x|</V>");
}

TEST(Merge, ASectionThatOneMergeMadeIsRemovedWholeByTheNext) {
  axo_template::ParserTemplate parser(axo_template::GetConfigType("Apache", "<D>\nx\n</D>"));
  const std::string text = Lines("{% if $ON %}|<D>|Options +A|DirectoryIndex a|</D>|{% endif %}");
  // The empty text is enough to switch the branch on, since only null is off.
  Merge(parser, text, {}, {{"ON", ""}});
  // The section was in the file before the template, but a start line in a branch that is off
  // takes everything inside along, "x" included. The next merge has to build it anew, with no
  // trace of the old one in the index.
  EXPECT_EQ(Merge(parser, text, {}, {}), "");
  EXPECT_EQ(Flat(Merge(parser, text, {}, {{"ON", ""}})), "<D>|Options +A|DirectoryIndex a|</D>");
}
