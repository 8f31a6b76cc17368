// The pages on which backups are seen and restored, over real backups on this server.
#include <database/tests/dbkit.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>

#include <stdexcept>

using testing::HasSubstr;
using testing::Not;

namespace {

class BackupListsTest : public dbkit::On<dbkit::MariaDb> {
 protected:
  static void SetUpTestSuite() {
    On::SetUpTestSuite();
    if (!testkit::System::Obstacle().empty()) return;
    AddDatabase("shop", "ann");
    As("shop", "shop", "CREATE TABLE t (n INT); INSERT INTO t VALUES (7)");
    Must("backup2.settings sok=ok enabled=on storage_type=stype_local path_local=/srv/all full_count=3 daily_count=5");
    Sh(R"(cd /var/www/ann/data; mkdir -p "Tom's & Jerry"/$'a\tb' www; echo old >"Tom's & Jerry"/$'a\tb'/page
echo old >www/page; ln -s page www/link; ln www/page www/twin; echo x >$'line\nend'; chown -hR ann:ann .)");
    for (const std::string user : {"ann", "bob", "root"}) Sh("sbin/backup2 --user " + user + " --date 2026-01-04");
  }

  static std::string Sh(const std::string& line) {
    const auto done = InPanel(line);
    if (done.code != 0) throw std::runtime_error(line + ": " + done.text);
    return str::Trim(done.text);
  }
  static axo_xml::Xml Page(const std::string& request) { return axo_xml::XmlString(Must("-o xml " + request)); }
};

TEST_F(BackupListsTest, Explore) {
  auto show = [](const std::string& each) {
    const auto reply = Call("-o xml " + each);
    std::cout << each << "\n" << reply.text;
  };
  for (const std::string each :
       {"backup2.superlist", "backup2.superlist.users elid=2026-01-04", "backup2.superlist.users elid=2026-01-05",
        "backup2.superlist.roots plid=2026-01-04 elid=root", "backup2.superlist.roots plid=2026-01-04/root elid=usr"})
    show(each);
  Sh("echo new >/var/www/ann/data/www/page; cp /etc/hosts /tmp/hosts; echo '# new' >>/etc/hosts");
  show("backup2.list.files.restore su=ann plid=2026-01-04/data/www elid=page");
  show("backup2.list.files su=ann plid=2026-01-04/data elid=www");
  show("backup2.superlist.roots.restore plid=2026-01-04/root/etc elid=hosts");
  Sh("sleep 8");
  std::cout << Sh(
      "cat /var/www/ann/data/www/page; diff /etc/hosts /tmp/hosts; ls -lR tmp/*.files_to_restore; find "
      "var/backup/panvera/undo; cat var/backup2_restore_report*");
  show("backup2.superlist.roots.undo plid=2026-01-04/root/etc elid=hosts");
  std::cout << Sh("diff /etc/hosts /tmp/hosts || true");
  show("backup2.rescan");
  std::cout << Sh("sleep 2; cat var/run/backup2/* | grep -v TOKEN || true; tail -n 30 var/panvera.log");
  show("specstat");
  std::cout << Sh("ls -R var/spec* || true");
}

}  // namespace
