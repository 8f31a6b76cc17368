// A customer comes back as he was: from a backup's document, and from nothing but the storage and its password.
#include "customer.h"

using testing::HasSubstr;
using testing::Not;
using trials::ExpectSame;

namespace {

/// More that a backup has to bring back, though the panel makes something else in its place or beside it.
const std::pair<const char*, const char*> OwnRecords[] = {
    {"domain.record.edit", "plid=alone.example&name=_dmarc&rtype=txt&value=v=DMARC1; p=reject"},
    {"domain.record.edit", "plid=alone.example&name=far._domainkey&rtype=txt&value=v=DKIM1; k=rsa; p=MIGf"},
    {"domain.record.delete", "plid=alone.example&elid=www.alone.example. A  192.0.2.7"},
    {"domain.record.edit", "plid=alone.example&name=www&rtype=cname&domain=far.example."},
};

/// A line for each object and field, with all that stands above it.
void Describe(const axo_xml::XmlNode& node, const std::string& above, StringSet& lines) {
  for (auto child = node.FirstChild(); child; child = child.Next()) {
    // Text between the elements is skipped.
    if (!child.IsNode()) continue;
    const std::string place = above + child.GetProp("name") + " " + child.GetProp("elid") + child.GetProp("active");
    lines.insert(child.Name() == "param" ? place + "= " + child.Str() : place);
    if (child.Name() != "param") Describe(child, place + ": ", lines);
  }
}

// The tests share one host and one customer: the first leaves her behind, and the later ones make
// her only if she is missing. Documents pass between the steps as files in tmp, so the order of
// dumps, moves and restores matters.
class RestoreTrial : public trials::CustomerTest {
 protected:
  static void SetUpTestSuite() {
    if (!HostFresh()) return;
    // Debian's number, which the panel changes: other tests do with fewer.
    Sh("sed -i 's/worker_connections 1024;/worker_connections 768;/' /etc/nginx/nginx.conf; cp -a /etc /srv/fresh");
    // Comes after /etc was copied to /srv/fresh, so what this changes there isn't in the copy. The
    // last test takes its older files from it.
    Software(AllSoftware + std::string(" +httpd-itk +postgresql +awstats"));
  }

  static StringSet Dump(const std::string& user) {
    // The document stays in tmp under the user's name, and the next dump of the same user
    // overwrites it. Some callers want just that file and ignore the lines.
    Must("backup2.metadata command=dump user=" + user + " filename=tmp/" + user + ".xml");
    StringSet lines;
    Describe(axo_xml::XmlString(InPanel("cat tmp/" + user + ".xml").text).GetRoot(), "", lines);
    return lines;
  }
  /// Returns the report.
  static std::string Restore(const std::string& user, const std::string& file = "kept") {
    // The user stands last in the command so that callers can add parameters to it, as in "amy
    // type=scheduler". For the same reason the file has a name of its own and isn't derived from
    // the user.
    Must("backup2.metadata command=restore report_owner=root filename=tmp/" + file + ".xml user=" + user);
    // Removed once read, so that the next call can't return an old report. One without "<elem" has
    // nothing to complain of.
    return InPanel("cat var/backup2_restore_report.root.xml; rm var/backup2_restore_report.root.xml").text;
  }
};

// Restores one document under ever harder conditions: over changed objects, object by object from
// another server, after her deletion, while she is suspended, under another name, and at last over
// changes that have to survive.
TEST_F(RestoreTrial, BringsAWholeCustomerBack) {
  MakeCustomer();
  for (const auto& [func, fields] : OwnRecords) Call(func, std::string("su=amy&") + fields);
  // Signing goes on in the background; a dump before its end would differ from the later ones.
  ASSERT_TRUE(Soon("sbin/axoctl -m panvera domain su=amy", " signed "));
  const StringSet before = Dump("amy");
  // The document may be read by its owner alone. It is moved away because the next Dump("amy")
  // writes to the same name.
  EXPECT_EQ(InPanel("stat -c %a tmp/amy.xml; mv tmp/amy.xml tmp/kept.xml").text, "600\n");

  // One record is new and the others have changed, so the restore has to take away as well as put
  // back.
  const std::pair<const char*, const char*> changes[] = {
      {"domain.record.edit", "plid=alone.example&name=more&rtype=a&ip=192.0.2.9"},
      {"domain.record.edit",
       "plid=alone.example&elid=_dmarc.alone.example. TXT  v=DMARC1; p=reject&value=v=DMARC1; p=none; "
       "rua=mailto:a@far.example, mailto:b@far.example"},
      {"db.users.edit", "plid=amy_my->MySQL&elid=amy_reader&password=other-secret&select=off&insert=on"},
      {"email.edit", "elid=box@amy.example&passwd=other-secret&aliases="},
  };
  for (const auto& [func, fields] : changes) Call(func, std::string("su=amy&") + fields);
  EXPECT_THAT(Restore("amy"), Not(HasSubstr("<elem")));
  ExpectSame("over the living", before, Dump("amy"));
  ExpectHerPasswords();

  // Single objects, from a server with another address, whose database server has a name of its own.
  const auto digest = [](const char* address) {
    // The sum is of the bare address: printf adds no line end, which would change it. The first 32
    // characters are the sum, without the file name that md5sum puts after it.
    return "$(printf " + std::string(address) + " | md5sum | cut -c1-32)";
  };
  // The address stands in the document in several shapes, as a digest, a value, the end of a
  // record's id and in mail rules, and each has its own replacement. The database server is called
  // Far there, while the objects here belong to MySQL.
  InPanel("sed \"s/" + digest("192.0.2.1") + "/" + digest("198.51.100.7") +
          R"(/; s/>192.0.2.1</>198.51.100.7</g; s/  192.0.2.1\"/  198.51.100.7\"/g; )"
          R"(s/ip4:192.0.2.1/ip4:198.51.100.7/g; s/MySQL/Far/g" tmp/kept.xml >tmp/far.xml)");
  // The quotes keep the shell from taking ">" for a redirection.
  Must("db.delete su=amy 'elid=amy_my->MySQL'");
  Must("email.delete su=amy elid=box@amy.example");
  // The database and the mailbox are gone, while the domain is still there, so both making and
  // overwriting are tried. Far's address and server must come out as this host's, or the
  // comparison with the first dump fails.
  for (const std::string one : {"db name='amy_my->Far'", "email name=box@amy.example", "domain name=amy.example"})
    EXPECT_THAT(Restore("amy type=" + one, "far"), Not(HasSubstr("<elem"))) << one;
  ExpectSame("one by one", before, Dump("amy"));
  // One from a container that isn't here: its site goes on asking there.
  InPanel("sed -i 's/>localhost</>127.0.0.1:3310</' tmp/far.xml");
  Must("db.delete su=amy 'elid=amy_my->MySQL'");
  // Here an entry in the report is wanted: the server that the database's site asks must be named.
  EXPECT_THAT(Restore("amy type=db name='amy_my->Far'", "far"), HasSubstr("127.0.0.1:3310"));

  // One of her jobs could mirror half a home.
  Must("user.delete elid=amy");
  // Restored in two goes, first without her jobs and then the jobs alone, with a look at the
  // crontab between them. Only both together give the first state.
  EXPECT_THAT(Restore("amy late=scheduler"), Not(HasSubstr("<elem")));
  EXPECT_THAT(InPanel("crontab -l -u amy").text, Not(HasSubstr("date")));
  EXPECT_THAT(Restore("amy type=scheduler"), Not(HasSubstr("<elem")));
  ExpectSame("made anew", before, Dump("amy"));
  ExpectHerPasswords();

  for (const char* state : {"suspend", "resume"}) Must("user." + std::string(state) + " elid=amy");
  // The later comparisons use this state and not the first, because suspending and resuming may
  // have changed more than it put back.
  const StringSet awake = Dump("amy");  // the jobs that he has switched off still are
  Must("user.suspend elid=amy");
  // Restoring into a suspended account mustn't set her jobs going: the crontab may have no line
  // that begins with a digit.
  EXPECT_THAT(Restore("amy"), Not(HasSubstr("<elem")));
  EXPECT_EQ(InPanel("crontab -l -u amy | grep '^[0-9]'").text, "") << "her jobs rest with her";
  // Called for its file: tmp/amy.xml now describes a suspended customer, and becomes the kept
  // document for all that follows.
  Dump("amy");
  Must("user.delete elid=amy");
  InPanel("mv tmp/amy.xml tmp/kept.xml");
  EXPECT_THAT(Restore("bob"), Not(HasSubstr("<elem")));
  // Only the number of lines is compared, as names and paths differ for bob.
  EXPECT_GE(Dump("bob").size(), awake.size()) << "homes and owners are others, but nothing is missing";

  Must("user.delete elid=bob");
  // Made anew from the document of a suspended customer, she has to be suspended too. Once
  // resumed, she must be as she was when awake.
  EXPECT_THAT(Restore("amy"), Not(HasSubstr("<elem")));
  EXPECT_THAT(Must("user.edit elid=amy"), HasSubstr("active: off"));
  Must("user.resume elid=amy");
  ExpectSame("woken again", awake, Dump("amy"));

  // What she has renewed, or switched on or off, stays so.
  Sh("openssl req -x509 -newkey rsa:2048 -nodes -days 90 -subj /CN=amy.example -addext "
     "subjectAltName=DNS:amy.example,DNS:post.amy.example -keyout tmp/key.pem -out tmp/crt.pem");
  // The opening of a shell argument that the names below complete, as in crt="$(cat tmp/crt.pem)".
  // The double quotes keep the many lines of the file together as one value.
  const std::string from = "=\"$(cat tmp/";
  Must("sslcert.setcrt sok=ok su=amy crttype=existing crtname=bought crt" + from + "crt.pem)\" key" + from +
       "key.pem)\"");
  Call("webdomain.edit", "su=amy&elid=amy.example&ssl_cert=bought");
  Call("emaildomain.edit", "su=amy&elid=amy.example&ssl_name=bought&dkim=on&dkim_selector=fresh&dkim_keylen=2048");
  // Turns two jobs round, each against its state in the kept document. Their keys aren't known
  // beforehand, so they are looked up by a part of the command.
  for (const auto& [order, command] : {std::pair("suspend", "date"), {"resume", "true"}})
    Must("scheduler." + std::string(order) +
         " su=amy elid=$(sbin/axoctl -m panvera -o xml scheduler su=amy | xmllint --xpath \"string(//elem[contains("
         "command, '" +
         command + "')]/key)\" -)");
  // Four locked objects are opened and an open one is locked, so a restore that took over the
  // document's states would show either way.
  for (const char* change :
       {"webdomain.resume elid=module.example", "email.resume elid=locked@amy.example",
        "ftp.user.resume elid=amy_locked", "webdomain.diraccess.user.resume plid=amy.example/closed elid=ben",
        "ftp.user.suspend elid=amy_ftp"})
    Must(std::string(change) + " su=amy");
  // Letters to one of its other names are another box's by now.
  for (const char* names : {"box@amy.example&aliases=info", "locked@amy.example&aliases=sales"})
    Call("email.edit", std::string("su=amy&elid=") + names);
  // Taken after the changes, and so the state to be expected: with these two options the restore
  // has to leave alone what is there.
  const StringSet now = Dump("amy");
  EXPECT_THAT(Restore("amy ours=on sealed=on"), Not(HasSubstr("<elem")));
  ExpectSame("changed since", now, Dump("amy"));
  Must("ftp.user.resume su=amy elid=amy_ftp");  // the other tests log in there
}

TEST_F(RestoreTrial, TheStorageAndItsPasswordAreEnough) {
  // Lets the test run by itself as well as after the first one.
  if (InPanel("id amy").code != 0) MakeCustomer();
  // Used twice, before the backups and after the server has lost its own notes on them. The
  // storage's path and password are all that is handed over by then.
  const std::string settings =
      "backup2.settings sok=ok enabled=on full_count=3 daily_count=5 storage_type=stype_local path_local=/srv/store "
      "arch_password=archive-secret confirm=archive-secret rescan=on";
  Sh("mkdir /srv/store");
  Must(settings);
  const std::string home = str::Trim(Sh("getent passwd amy | cut -d: -f6"));
  // Three equal files are for the next day's changes, and the links have to come back as links,
  // not as what they point to. With -h, chown changes the owner of the links themselves. The
  // tables get 7 in MySQL and 8 in PostgreSQL.
  Sh("cd " + home + R"(; mkdir -p album email/amy.example/box/.maildir/new; echo old | tee album/{gone,changed,kept}
printf 'Subject: kept\n\nHello\n' >email/amy.example/box/.maildir/new/1; ln -s /etc/shadow album/link
mkdir releases; mv www/elsewhere releases/5; ln -s ../releases/5 www/elsewhere
chown -hR amy: album email releases www; mysql amy_my -e 'CREATE TABLE t (n INT); INSERT INTO t VALUES (7)'
su postgres -c "psql amy_pg -c 'CREATE TABLE t AS SELECT 8 AS n'")");
  ASSERT_TRUE(Soon("sbin/axoctl -m panvera domain su=amy", " signed "));
  const auto objects = [] {
    StringSet lines = Dump("amy");
    // Applies to a field's line, as in "ftp.user amy_ftp: passwd = ...", and leaves the other
    // lines of the same account in the comparison.
    std::erase_if(lines,
                  [](const auto& line) { return line.starts_with("ftp.user") && line.find(": passwd") != line.npos; });
    return lines;  // the hashes of FTP passwords are new each time
  };
  // Taken before the pages are denied to her, so a backup that left out what she may not open
  // would be found out at the end.
  const StringSet before = objects();
  // What she may not open is hers all the same.
  for (const std::string page :
       {"domain", "webdomain", "emaildomain", "email", "sslcert", "db", "ftp.user", "scheduler"})
    Must("userrights.edit sok=ok plid=amy access=deny inherit=on elid=" + page);
  Sh("sbin/backup2 --user amy --date 2026-01-04");
  // Between the two days one file goes, one changes, one is new and one stays, and the row 9 joins
  // the 7. Restoring the second day has to show all of it, and "gone" mustn't return.
  Sh("cd " + home +
     "/album; rm gone; echo new | tee changed new; chown amy: new; mysql amy_my -e 'INSERT INTO t VALUES (9)'");
  Sh("sbin/backup2 --user amy --date 2026-01-05");

  // Logs go on, the mail rules' files have new names, and whoever measures a box has Dovecot make its lists.
  const std::string look =
      "cd " + home + R"(; find . \( -path ./logs -o -name .sieve \) -prune -o -name .dovecot.sieve -o \
    -name 'dovecot[.-]*' -o \( -printf '%P %y %m %u %l\n' -a -type f -exec sha256sum {} + \) | sort)";
  // Lists path, kind, mode, owner and link target, with a checksum for plain files. It is sorted
  // because find follows the order of the directory, which differs after a restore.
  const std::string files = Sh(look);
  Must("user.delete elid=amy");
  ASSERT_TRUE(Soon("! ls var/run/backup2 | grep backup2_copy")) << "the storage learns of it first";
  // Without the server's own notes, the settings with rescan=on have to find the backups in the
  // storage again. The wait below is for the second day's entry, without which the restore can't
  // begin.
  Sh("rm -r var/backup");
  Must(settings);
  ASSERT_TRUE(Soon("cat var/backup/panvera/amy/2026-01-05/*.info"));

  Sh("sbin/restore2 --user amy --date 2026-01-05 --report-owner root");
  EXPECT_THAT(Sh("cat var/backup2_restore_report.root.xml"), Not(HasSubstr("<elem")));
  ExpectSame("from the storage", before, objects());
  // The line end in front makes it the field "active" itself, and not a longer name that ends so.
  EXPECT_THAT(Must("webdomain.edit elid=amy.example"), HasSubstr("\nactive: on"));
  EXPECT_EQ(Sh(look), files);
  // 7 is from before the first backup, 9 from between the two, and 8 from PostgreSQL. The options
  // leave out headings, so the answers are bare rows.
  EXPECT_EQ(Sh("mysql -N amy_my -e 'SELECT * FROM t'; su postgres -c \"psql -At amy_pg -c 'SELECT * FROM t'\""),
            "7\n9\n8\n");
  ExpectHerPasswords();

  // A site's statistics are a job, which she may not have now.
  for (const std::string policy : {"denyall", "allowall"})  // and so without any rule
    Must("userrights.policy sok=ok plid=amy policy=" + policy);
  // Now only the site is missing and the customer lives. The same backup has to bring it back with
  // its job, although she has no right to the scheduler.
  Must("webdomain.delete elid=amy.example");
  Must("userrights.suspend plid=amy elid=scheduler");
  Sh("sbin/restore2 --user amy --date 2026-01-05 --report-owner root");
  EXPECT_THAT(Sh("cat var/backup2_restore_report.root.xml"), Not(HasSubstr("<elem")));
  ExpectSame("a lost site", before, objects());
}

// The backup holds older service files than the server has now; after the restore, the present
// ones must have stayed or come back unchanged.
TEST_F(RestoreTrial, ServicesKeepTheirSettingsWhenTheServersFilesAreOlder) {
  if (InPanel("id amy").code != 0) MakeCustomer();
  Sh("mkdir -p /srv/own");
  Must(
      "backup2.settings sok=ok enabled=on full_count=3 daily_count=5 storage_type=stype_local path_local=/srv/own "
      "arch_password=archive-secret confirm=archive-secret");
  // The opening of a shell loop: whoever uses it adds the body and "done". After its "cd", $OLDPWD
  // is the directory that the command began in.
  const std::string each =
      "cd /etc; for file in vsftpd.conf bind/named.conf.options dovecot/conf.d/10-auth.conf "
      "nginx/nginx.conf; do ";
  // The present /etc is saved before the older files go in, so that it can be put back and
  // compared. The parentheses keep the "cd" to themselves, for sbin/backup2 is found from the
  // panel's directory.
  Sh("cp -a /etc /srv/now; (" + each +
     "cp -p /srv/fresh/$file $file; done); sbin/backup2 --user root --date 2026-01-06");
  // Puts the present files back, and fails if one of them equals the older one: then the restore
  // would have nothing to decide and the test would prove nothing.
  Sh(each + "! cmp -s $file /srv/now/$file && cp -p /srv/now/$file $file || exit 1; done");
  Sh("sbin/restore2 --user root --date 2026-01-06 --report-owner root --save-old");
  // Other entries are allowed here, unlike for a customer; only those with code 1 count as
  // failures.
  EXPECT_THAT(Sh("cat var/backup2_restore_report.root.xml"), Not(HasSubstr("code=\"1\"")));
  // Each file must equal the present one, and the undo directory must have a copy of it, which
  // --save-old asks for.
  Sh(each + "cmp $file /srv/now/$file && ls $OLDPWD/var/backup/panvera/undo/root/etc/$file || exit 1; done");
  // Asks the running name server and not its file: a zone transfer must still be refused. "true"
  // keeps dig's own exit code out of the result.
  EXPECT_THAT(Sh("dig @192.0.2.1 axfr amy.example; true"), HasSubstr("Transfer failed"));
  ExpectHerPasswords();
}

}  // namespace
