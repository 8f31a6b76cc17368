/*
 * Checks validators that both judge a string and rewrite it in place into its normal form. The
 * tests hand tables of cases to Try, which runs the validator on a copy and compares the verdict
 * and the resulting text with the table. An expected text therefore also pins how case, spaces,
 * dots or zeros are normalised. The few calls made outside a table check the verdict alone.
 */
#include <kit/testkit.h>
#include <libaxo/axotest.h>

namespace {

// A plain function pointer is enough because wrappers such as Trim and Or take the inner
// validators as template arguments. The input is a std::string so that it can hold a zero byte,
// while the expected text ends at its first zero.
struct Case {
  bool (*check)(std::string&);
  std::string given;
  const char* stored;  // null: refused, and the value is as it was
};

void Try(const std::vector<Case>& cases) {
  for (const auto& [check, given, stored] : cases) {
    // The validator edits its argument by reference, so it gets a copy and the untouched input
    // stays at hand for the comparison and the failure message.
    std::string value = given;
    const bool good = check(value);
    EXPECT_EQ(good, stored != nullptr) << "'" << given << "'";
    EXPECT_EQ(value, stored ? stored : given);
  }
}

// The letter is acceptable to the validators tried with it, so that a refusal can only come from
// the length: 63 letters pass as a domain label and 64 do not.
std::string Long(size_t size) {
  return std::string(size, 'a');
}

// Numeric accepts an empty string, which is why NotEmptyAnd exists as a wrapper. A path keeps one
// final slash but loses doubled ones. A file name list comes back sorted and without repeats, "b a
// b" as "a b". A user name needs a letter somewhere, so "9a" passes while "1234" and "_" do not. A
// day past the month's end rolls over: February 2024 has 29 days, so the 30th becomes March 1.
TEST(Validators, PlainTextAndNames) {
  Try({
      {test::Numeric, "", ""},
      {test::Numeric, "-1", nullptr},
      {test::AsciiPrintable, " ~", " ~"},
      {test::AsciiPrintable, "a\tb", nullptr},
      {test::FileName, "Übersicht 1.txt", "Übersicht 1.txt"},
      {test::FileName, Long(257), nullptr},
      {test::FileName, "a;b", nullptr},
      {test::FileName, "a\nb", nullptr},
      {test::Path, "/var//www/", "/var/www/"},
      {test::Path, "//", "/"},
      {test::Path, "a//", "a/"},
      {test::Path, "a/b", "a/b"},
      {test::Path, "/a/b;c", nullptr},
      {test::Path, "/a;b/c", nullptr},
      {test::Path, "", nullptr},
      {test::FileNameList, "b a  b", "a b"},
      {test::FileNameList, " a", "a"},
      {test::FileNameList, "a b|c", nullptr},
      {test::UnixUserName, "Admin.Web_1", "admin.web_1"},
      {test::UnixUserName, "9a", "9a"},
      {test::UnixUserName, "1234", nullptr},
      {test::UnixUserName, "_", nullptr},
      {test::UnixUserName, "-x", nullptr},
      {test::UnixUserName, "x.", nullptr},
      {test::UnixUserName, "a;b", nullptr},
      {test::UnixUserName, "jürgen", nullptr},
      {test::UnixUserName, Long(33), nullptr},
      {test::Date, "2024-2-30", "2024-03-01"},
      {test::Date, "1899-12-31", nullptr},
      {test::MultiLine, "a\r\r\nb", "a\nb"},
      {test::DotNumberSequence, "10..2", "10..2"},
      {test::DotNumberSequence, "1.a", nullptr},
  });
}

TEST(Validators, Combinations) {
  // The null pointer ends the list of names.
  const str::Enum names("on", "off", nullptr);
  std::string value = "on";
  // InEnum depends on the names object, which the bare function pointer in a Case could not carry,
  // so its result is called directly.
  EXPECT_TRUE(test::InEnum(names)(value));
  Try({
      {test::Trim<&test::Numeric>, " 42 ", "42"},
      {test::EmptyOr<&test::NetMask>, "", ""},
      {test::NotEmptyAnd<&test::Numeric>, "", nullptr},
      {test::Or<&test::Ip, &test::Domain>, "Alpha.ZZ", "alpha.zz"},
  });
  // Const answers for text that can't be modified: the name is accepted in mixed case, and its
  // lower-case form is not handed back.
  EXPECT_TRUE(test::Const<&test::Domain>("Alpha.ZZ"));
}

// Outer dots are dropped but an empty label inside refuses the name. Letters beyond ASCII end up
// in the xn-- form, and a name already in that form is only lower-cased. The sharp s keeps a code
// of its own instead of turning into "ss", and the ideographic full stop separates labels like a
// dot. The expected text built from Long(63) is a temporary, which lives until the call of Try has
// ended; storing this table in a variable first would leave that pointer dangling.
TEST(Validators, DomainNames) {
  Try({
      {test::Domain, "Mail.Alpha.ZZ.", "mail.alpha.zz"},
      {test::Domain, "..alpha.zz..", "alpha.zz"},
      {test::Domain, "localhost", nullptr},
      {test::Domain, "a_b.zz", nullptr},
      {test::Domain, "*.alpha.zz", nullptr},
      {test::Domain, "a..zz", nullptr},
      {test::Domain, "-a.zz", nullptr},
      {test::Domain, std::string("a\0b.zz", 6), nullptr},
      {test::Domain, "\xff.zz", nullptr},
      {test::Domain, "😀.zz", nullptr},
      {test::Domain, Long(63) + ".zz", (Long(63) + ".zz").c_str()},
      {test::Domain, Long(64) + ".zz", nullptr},
      {test::Domain, "Bücher.zz", "xn--bcher-kva.zz"},
      {test::Domain, "XN--BCHER-KVA.zz", "xn--bcher-kva.zz"},
      {test::Domain, "straße.zz", "xn--strae-oqa.zz"},
      {test::Domain, "中国。zz", "xn--fiqs8s.zz"},
      {test::Domain, "Пример.РФ", "xn--e1afmkfd.xn--p1ai"},
      // It decodes to "x。xn--avictim-6o3f", and that to "x.a。victim": read once more, it would be another name.
      {test::Domain, "xn--xxn--avictim-6o3f-1y2p.zz", "xn--xxn--avictim-6o3f-1y2p.zz"},
      {test::Domain, "ёж-1.рф", "xn---1-plc1i.xn--p1ai"},
  });
  // One of these mixes a Latin "v" into a Cyrillic word. Only the verdict matters here, so the
  // names go through Const, and each is printed if it is accepted.
  for (const char* refused : {"я.рф", "приvет.рф", "😀1.рф"})
    EXPECT_FALSE(test::Const<&test::Domain>(refused)) << refused;
}

// A label with a slash names a block of addresses, and its number must be a start of such a block.
// 25 bits leave 7, so blocks hold 128 addresses: 128/25 fits and 64/25 does not. With 24 bits the
// block holds 256 and only 0 fits. Such a label needs three octets behind it, and DomainRecordName
// also allows a host in front, as in 5.0/26. In ip6.arpa each label is a single hex digit.
TEST(Validators, ReverseZones) {
  Try({
      {test::Domain, "1.2.3.4.in-addr.arpa", "1.2.3.4.in-addr.arpa"},
      {test::Domain, "1.2.3.4.5.in-addr.arpa", nullptr},
      {test::Domain, "256.1.in-addr.arpa", nullptr},
      {test::Domain, "1..2.in-addr.arpa", nullptr},
      {test::Domain, "x.in-addr.arpa", "x.in-addr.arpa"},
      {test::Domain, "xy.in-addr.arpa", nullptr},
      {test::Domain, "128/25.2.0.192.in-addr.arpa", "128/25.2.0.192.in-addr.arpa"},
      {test::Domain, "64/25.2.0.192.in-addr.arpa", nullptr},
      {test::Domain, "0/24.2.0.192.in-addr.arpa", "0/24.2.0.192.in-addr.arpa"},
      {test::Domain, "1/24.2.0.192.in-addr.arpa", nullptr},
      {test::Domain, "128/25.0.192.in-addr.arpa", nullptr},
      {test::Domain, "/24.2.0.192.in-addr.arpa", nullptr},
      {test::Domain, "0/.2.0.192.in-addr.arpa", nullptr},
      {test::Domain, "b.a.8.ip6.arpa", "b.a.8.ip6.arpa"},
      {test::Domain, "ba.8.ip6.arpa", nullptr},
      {test::DomainRecordName, "5.0/26.2.0.192.in-addr.arpa", "5.0/26.2.0.192.in-addr.arpa"},
      {test::DomainRecordName, "5/26.alpha.zz", nullptr},
      {test::DomainRecordName, "5.\n0/26.2.0.192.in-addr.arpa", nullptr},
      {test::DomainRecordName, "x/", nullptr},
  });
}

// Unlike Domain, SubDomain keeps one final dot, allows underscores and takes "@". The block rule
// applies here too: 26 bits leave blocks of 64, so 0/26 passes and 1/26 does not. WithAster admits
// a star as the first label, alone or before another name, but "*." has nothing behind its dot and
// is refused.
TEST(Validators, RecordNames) {
  Try({
      {test::SubDomain, "_dmarc.Alpha.zz.", "_dmarc.alpha.zz."},
      {test::SubDomain, "x..", "x."},
      {test::SubDomain, "@", "@"},
      {test::SubDomain, "пример", "xn--e1afmkfd"},
      {test::SubDomain, "a..b", nullptr},
      {test::SubDomain, "-a", nullptr},
      {test::SubDomain, "a b", nullptr},
      {test::SubDomain, "0/26", "0/26"},
      {test::SubDomain, "1/26", nullptr},
      {test::WithAster<&test::SubDomain>, "*", "*"},
      {test::WithAster<&test::SubDomain>, "*.*", "*.*"},
      {test::WithAster<&test::SubDomain>, "*.Alpha.zz", "*.alpha.zz"},
      {test::WithAster<&test::SubDomain>, "*.", nullptr},
      {test::SrvRecordTarget, ".", "."},
      {test::HostName, "web-1.local", "web-1.local"},
      {test::HostName, "a1", "a1"},
      {test::HostName, "1a", nullptr},
      {test::HostName, "a-.b", nullptr},
      {test::HostName, ".ab", nullptr},
      {test::HostName, Long(25), nullptr},
      {test::TsigKey, "key tsig-1.alpha", "key tsig-1.alpha"},
      {test::TsigKey, "key abc-", nullptr},
      {test::TsigKey, "KEY abc", nullptr},
  });
}

// An address is lower-cased as a whole, whereas a URL keeps the case of its path and query. The
// last "@" ends the login, so "me:p@ss" is login and password. A lone slash after the host and an
// empty port are dropped. Hosts are turned from xn-- into readable letters, the opposite direction
// to Domain.
TEST(Validators, MailAndUrls) {
  Try({
      {test::Email, "John.Doe+a@Alpha.ZZ", "john.doe+a@alpha.zz"},
      {test::Email, "a..b@alpha.zz", nullptr},
      {test::Email, ".a@alpha.zz", nullptr},
      {test::Email, "a@b@alpha.zz", nullptr},
      {test::Email, "a", nullptr},
      {test::Url, "HTTP://Alpha.ZZ:8080/Path?q=1", "http://alpha.zz:8080/Path?q=1"},
      {test::Url, "ftp://me:p@ss@alpha.zz/", "ftp://me:p@ss@alpha.zz"},
      {test::Url, "https://xn--e1afmkfd.zz", "https://пример.zz"},
      {test::Url, "https://[::1]", "https://[::1]"},
      {test::Url, "https://[0:0::1]:8443/x", "https://[::1]:8443/x"},
      {test::Url, "https://localhost:/x", "https://localhost/x"},
      {test::Url, "https://alpha.zz?q=1", nullptr},
      {test::Url, "https://alpha.zz:x", nullptr},
      {test::Url, "https:///x", nullptr},
      {test::Url, "https://alpha.zz/a\nb", nullptr},
      {test::Url, "svn+ssh://alpha.zz", nullptr},
      {test::Url, "alpha.zz", nullptr},
  });
}

TEST(Validators, Addresses) {
  Try({
      {test::Ip4, " 192.0.2.1 ", "192.0.2.1"},
      {test::Ip4, "192.0.2.01", nullptr},
      {test::Ip4, std::string("192.0.2.1\0x", 11), nullptr},
      {test::Ip6, "2001:DB8:0:0:0:0:0:1", "2001:db8::1"},
      {test::Ip, "::FFFF:192.0.2.1", "::ffff:192.0.2.1"},
      {test::Net, "192.0.2.7/024", "192.0.2.7/24"},
      {test::Net, "2001:DB8::/32", "2001:db8::/32"},
      {test::Net, "192.0.2.0/33", nullptr},
      {test::Net, "2001:db8::/129", nullptr},
      {test::Net, "192.0.2.0/", nullptr},
      {test::Net, "192.0.2.0/x", nullptr},
      {test::Net, "192.0.2.0", nullptr},
      {test::NetMask, "064", "64"},
      {test::NetMask, "129", nullptr},
      {test::NetMask4, "33", nullptr},
      {test::NetMask4, "255.255.255.0", "255.255.255.0"},
      {test::NetMask4, "0.0.0.0", "0.0.0.0"},
      {test::NetMask4, "255.0.255.0", nullptr},
      {test::IpRange, " 192.0.2.1-192.0.2.9 ", "192.0.2.1-192.0.2.9"},
      {test::IpRange, "192.0.2.10-192.0.2.1", nullptr},
      {test::IpRange, "192.0.2.1-2001:db8::1", nullptr},
      {test::IpRange, "192.0.2.1 - 192.0.2.9", nullptr},
      {test::IpRange, "10.0.0.0/x", nullptr},
      {test::IpRange, "2001:DB8::1", "2001:db8::1"},
      {test::Mac, "aa-bb-cc-dd-ee-ff", "AA:BB:CC:DD:EE:FF"},
      {test::Mac, "aabbccddeeff", "AA:BB:CC:DD:EE:FF"},
      {test::Mac, "aa:bb-cc:dd:ee:ff", nullptr},
      {test::Mac, "aa:bb:cc:dd:ee:fg", nullptr},
  });
}

}  // namespace
