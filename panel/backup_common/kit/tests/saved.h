// Backups that the archiver has made, with a folder as storage, in an installation of the test's own.
#pragma once
#include <kit/fakepanel.h>

namespace savedkit {

// The test's folder is the installation; "nobody" is the customer.
inline constexpr char Common[] = R"sh(
export LC_ALL=C BACKUP2_COPY_TEST_PAUSE=0; local=var/backup/panvera
look() { (cd $1 && find data -mindepth 1 -printf '%P %y %m %u %s %T@ %l\n' && find data -type f -exec sha256sum {} +) | sort; }
save() { # USER KIND DATE FOLDER ARGUMENT...
  local user=$1 kind=$2 date=$3 root=$4; shift 4
  local dir=$user/$date; mkdir -p $local/$dir store/$dir
  test $user = root || set -- --user $user "$@"
  sbin/tvotar --create store/$dir/$kind$date.$user.tgz --slice 20K --root $root --save-listing $local/$dir/$date.$user.tgz \
    --backup-hook .system/ --backup-hook-execute "echo '${document:-<dump>%f</dump>}' >%p/%f" "$@" || return
  local last=$(ls -v store/$dir/$kind* | tail -1)
  printf '%s\n' finished=x last-slice=${last#store/} $extra >$local/$dir/$date.$user.info
}
)sh";

class SavedTest : public testing::Test {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "Only root becomes somebody else";
    Run(R"sh(rm -rf *; mkdir -p bin sbin var tmp etc store home/data own/.system; chmod 711 . home
cp $PANEL/bin/launcher bin; ln -s $PANEL/lib lib; for name in tvotar backup2_copy restore2 backup2_{fetch,gate}; do ln -s ../bin/launcher sbin/$name; done
chown -R nobody:nogroup home)sh");
  }

  static std::string Run(const std::string& script) {
    return testkit::Shell("PANEL=" + testkit::PanelDir() + " bash -c " + testkit::Quote(Common + script) + " 2>&1")
        .text;
  }

  /// The panel's answer to the question where backups lie.
  static constexpr char Storage[] =
      "<doc><storage local_dir='var/backup/panvera'>type=local;path=store</storage>"
      "<local_dir>var/backup/panvera</local_dir></doc>";
};

}  // namespace savedkit
