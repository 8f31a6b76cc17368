// The archiver, judged by tar, gzip, find and sha256sum.
#include <kit/testkit.h>
#include <unistd.h>

namespace {

using testkit::Shell;

// What the lines of shell below have in common. `nobody` stands for a customer, in whose home lies what homes hold.
constexpr char Common[] = R"sh(
export LC_ALL=C; cd $TOP
tvotar=$PANEL/sbin/tvotar; a=$TOP/out; r=$TOP/ann
as() { setpriv --reuid=nobody --regid=nogroup --clear-groups "$@"; }
night() { # KIND DATE ARGUMENT...: saves the home
  local kind=$1 date=$2; shift 2
  $tvotar --create $a/$kind$date.ann.tgz --user nobody --root $r --save-listing $a/$date.ann.tgz "$@" data
}
unpack() { mkdir -p $2; cat $(ls -v $a/$1*.tgz*) | tar xzp -C $2; }
look() { # every path with all that must come back, by its listing
  (cd $1 && find data -printf '%P %y %m %u %g %T@ %l\n' && find data -type f -exec sha256sum {} +) | sort
}
same() { diff <(look $1) <(look $2) && echo same; }
lines() { zcat $a/$1.ann.tgz | cut -f "$2"; }
)sh";

// Runs each test as shell scripts in the work folder. Every Run() starts a new shell in $TOP, so
// variables and functions of one script are gone in the next, and only files carry over.
class Tvotar : public testing::Test {
 protected:
  // Starts with an empty home that belongs to nobody. Mode 711 lets that user pass through the
  // folders to the home without listing them. Other files that tests make in the work folder stay,
  // so names used twice must be written anew.
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "Only root becomes somebody else";
    Run("rm -rf ann out x; mkdir -p ann/data out; chmod 711 . out; chown -R nobody:nogroup ann");
  }

  // Returns what the script prints, errors included, and drops its exit status. A script whose
  // status matters has to print it.
  static std::string Run(const std::string& script) {
    const testkit::Output output = Shell("TOP=" + testkit::WorkDir() + " PANEL=" + testkit::PanelDir() + " bash -c " +
                                         testkit::Quote(Common + script) + " 2>&1");
    return output.text;
  }
};

// A home with what is hard to pack: names with line ends, tabs, quotes, bytes that aren't UTF-8 or
// a dash in front, a path of over 1600 bytes, links that lead nowhere or to a file the user can't
// read, and 60 MB that are nearly all holes. The order counts: chown clears the setuid bit, so
// chmod follows it, and touch comes last because new files change the time of their folder. It
// returns to $TOP for the script appended to it.
constexpr char Odd[] = R"sh(
cd ann/data
mkdir -p www/a www/a-b .system private "deep/$(printf '%0200d/' 1 2 3 4 5 6 7 8)"
echo mine >.system/xml.metadata; echo x >www/a/page; echo y >www/a-b/page; ln www/a/page www/hard
for name in -rf $'line\nend' $'tab\there' "quote'\"\$(id)\`" 'back\n\\' $'\xff\xfe' $'a\x01' ' blank ' '*' "$(printf '%0255d' 0)"
do printf %s "$name" >"www/$name"; done
ln -s /etc/shadow link; ln -s $'gone\t' dangling; mkfifo pipe; : >empty
truncate -s 50M sparse; echo end >>sparse; truncate -s 60M sparse
chown -hR nobody:nogroup .; chmod 4750 www/a/page; chmod 555 www/a-b; chmod 700 private
touch -h -d '2001-02-03 04:05:06.789' link www/a/page www/a
cd ../..
)sh";

TEST_F(Tvotar, AHomeComesBackWithTarAlone) {
  // The hook tests that its folder is empty at each call and that it gets the token. The log must
  // hold one size of 1024 for each "operation", and only the last slice may differ. Filled with
  // zeros, the sparse file would take 122880 blocks instead of under 100. In the sorted listing
  // "a-b/page" precedes "a/page", as '-' is less than '/'.
  EXPECT_EQ(Run(std::string(Odd) + R"sh(
mkdir -p own/.system ann/.system; touch own/.system/{xml.metadata,db.mysql.shop}; echo forged >ann/.system/metadata.xml
export BACKUP_TOKEN=secret
dump='test $BACKUP_TOKEN = secret && test -z "$(ls -A %p)" &&
  case %f in xml*) echo %c >%p/metadata.xml;; *) echo %f >%p/%f;; esac'
night F 2026-01-04 --slice 1K --execute "wc -c <%p/%f >>$a/log; echo %c %f %e%n >>$a/log" \
  --backup-hook .system/ --backup-hook-execute "$dump" $TOP/own/.system || exit
head -2 $a/log; grep -c '^1024$' $a/log | cmp - <(grep -c ^operation $a/log); tail -1 $a/log | tr -d 0-9
unpack F x; same ann x; tail x/.system/*; test $(stat -c %b x/data/sparse) -lt 100 || echo filled
zcat $a/2026-01-04.ann.tgz | sort -c; cmp <(lines 2026-01-04 1 | wc -l) <(cd x; find .system data -printf 'x\n' | wc -l)
lines 2026-01-04 1,2,4,5,7,9 | grep -e system -e page; lines 2026-01-04 1,5,6 | grep gone; ls -A $a | grep -v part
)sh"),
            R"(1024
operation F2026-01-04.ann.tgz.part1 .part1
last_slice F--.ann.tgz.part .part
same
==> x/.system/db.mysql.shop <==
db.mysql.shop

==> x/.system/metadata.xml <==
dump
.system	root	0755	dir	0	2026-01-04
.system/db.mysql.shop	root	0644	file	14	2026-01-04
.system/metadata.xml	root	0644	file	5	2026-01-04
data/.system	nobody	0755	dir	0	2026-01-04
data/.system/xml.metadata	nobody	0644	file	5	2026-01-04
data/www/a-b/page	nobody	0644	file	2	2026-01-04
data/www/a/page	nobody	4750	file	2	2026-01-04
data/dangling	link	gone\t
2026-01-04.ann.tgz
log
)");
}

// Changes that are easy to miss: "edited" keeps its 7 bytes and gets a time from before the first
// night, "empty" only another mode, and "new" only another name. What was deleted must be missing
// from the second listing.
TEST_F(Tvotar, TheNextNightHoldsWhatChanged) {
  // The pattern 'data*.log' has to match across slashes, '/data/cache/' takes the folder with it,
  // and an empty pattern excludes nothing. For the way back, the date in a listing line tells
  // which archive holds the file. Each part has its own end mark, so tar needs --ignore-zeros to
  // read on. Emptying the folders changes their times, which are set again before the comparison.
  EXPECT_EQ(Run(std::string(Odd) + R"sh(
mkdir ann/data/{cache,logs}; for f in gone moved edited cache/x logs/a.log; do echo $f >ann/data/$f; done; chown -R nobody ann/data/{cache,logs}
night F 2026-01-04
cd ann/data; rm gone; mv moved new; echo EDITED >edited; touch -r logs edited; chmod 600 empty; rm -r private; cd ../..
night I 2026-01-05 --base $a/2026-01-04.ann.tgz --exclude 'data*.log' --exclude /data/cache/ --exclude ''
lines 2026-01-05 1,5,9 | grep -v dir | grep 05$; lines 2026-01-05 1 | grep -e gone -e cache -e log -e private
ls -s $a/I* | grep -q '^[0-9]\{1,2\} ' || echo large
# Back, from both archives and the listing.
mkdir x
for day in F2026-01-04 I2026-01-05; do
  zcat $a/2026-01-05.ann.tgz | grep "${day:1}\$" | cut -f 1 >names
  $tvotar --pass $TOP/names <$a/$day.ann.tgz >part; cat part; done | tar xp --ignore-zeros -C x
rm -r ann/data/{cache,logs}/*; rmdir ann/data/cache; touch -r x/data ann/data; touch -r x/data/logs ann/data/logs; same ann x
echo data/none >>names; $tvotar --pass $TOP/names <$a/I2026-01-05.ann.tgz >part || echo status $?
)sh"),
            R"(data/edited	file	2026-01-05
data/empty	file	2026-01-05
data/new	file	2026-01-05
data/logs
same
tvotar: Not in this archive: data/none
status 1
)");
}

// The hook runs after each slice and changes the home under the running tar. Random data doesn't
// shrink, so "zz" alone fills enough slices for the twentieth run, in which "zback" returns. Later
// copies in the archive replace earlier ones when unpacked, which is why "large" comes back with
// the 6 bytes of "short".
TEST_F(Tvotar, WhatChangesMeanwhileIsPackedAgain) {
  // The hook also prints the environment of the processes that run as nobody. Just LANG and PATH
  // may show up, neither the token nor the password. How far "large" shrank depends on timing, so
  // sed replaces the number.
  EXPECT_EQ(Run(R"sh(
cd ann/data; head -c 30M /dev/urandom >large; for f in log gone closed; do echo old >z$f; done; mkdir zback zdir zsite; echo page | tee zback/page >zsite/page
head -c 30M /dev/urandom >zz
chmod 0 zclosed zdir; chown -R nobody .; cd ../..
cat >hook <<'EOF' # its first run is while tar reads the large file
echo >>seen; case $(wc -l <seen) in 1) mv ann/data/zback away;; 20) mv away ann/data/zback; exit;; *) exit;; esac; cd ann/data
echo short >large; echo new >>zlog; rm zgone; mv zsite zmoved
for p in $(pgrep -s 0 -u nobody); do cat /proc/$p/environ 2>/dev/null; done | tr '\0' '\n' | grep -v ^PWD= | sort -u | cut -d= -f 1
EOF
export BACKUP_TOKEN=secret PASSWORD=secret
night F 2026-01-04 --slice 1M --execute "cd $TOP; sh ./hook" 2>&1 | grep -v ^find: | sed 's/by [0-9]*/by some/' | sort -u
unpack F x; cat x/data/z{back,moved}/page; tail x/data/[lz]{arge,log}; lines 2026-01-04 1,7
)sh"),
            R"(LANG
PATH
tar: data/large: File shrank by some bytes; padding with zeros
tar: data/zback/page: Warning: Cannot stat: No such file or directory
tar: data/zback: Warning: Cannot stat: No such file or directory
tar: data/zclosed: Warning: Cannot open: Permission denied
tar: data/zdir: Warning: Cannot open: Permission denied
tar: data/zgone: Warning: Cannot stat: No such file or directory
tar: data/zsite/page: Warning: Cannot stat: No such file or directory
tar: data/zsite: Warning: Cannot stat: No such file or directory
page
page
==> x/data/large <==
short

==> x/data/zlog <==
old
new
data	0
data/large	6
data/zback	0
data/zback/page	5
data/zlog	8
data/zmoved	0
data/zmoved/page	5
data/zz	31457280
)");
}

/// On most nights hardly anything is packed, and looking at all files is what takes time.
TEST_F(Tvotar, WhatIsRenamedWhileOthersAreLookedAtIsThere) {
  // The three pauses let the rename fall into different moments of the search through 30000 files.
  // Under which name the page is found doesn't matter, so only "/page" is compared, and it must
  // appear in every round.
  EXPECT_EQ(Run(R"sh(
cd ann/data; mkdir many site; (cd many; seq 30000 | xargs touch); echo page >site/page; chown -R nobody .; cd ../..
night F 2026-01-04
for pause in 0.02 0.05 0.1; do
  night I 2026-01-05 --base $a/2026-01-04.ann.tgz 2>/dev/null & sleep $pause; mv ann/data/site ann/data/moved; wait
  lines 2026-01-05 1 | grep -o /page | sort -u; mv ann/data/moved ann/data/site
done)sh"),
            "/page\n/page\n/page\n");
}

TEST_F(Tvotar, AFailureLeavesNothingThatLooksFinished) {
  Run("head -c 6M /dev/urandom >ann/data/large; mkdir -p own/.system; touch own/.system/xml.metadata");
  // Holds the arguments that make the night fail and the ending of the file that may stay behind.
  // With slices of 4M the 6M of random data give one "operation", which passes the test in the
  // second case, and then a "last_slice", which doesn't.
  const struct {
    const char *what, *night, *left;
  } cases[] = {
      {"a failing hook", "--slice 1M --execute false", ""},
      {"the last one fails", "--slice 4M --execute 'test %c = operation'", ""},
      {"a killed hook", "--execute 'kill -9 $$'", ""},
      {"a killed tar", "--slice 1M --execute 'kill -9 $(pgrep -P $PPID -x tar)'", ""},
      {"a killed compression", "--slice 1M --execute 'kill -9 $(pgrep -P $PPID -x pigz)'", ""},
      {"a failing dump", "--backup-hook .system --backup-hook-execute 'touch %p/%f; false' $TOP/own/.system", ""},
      {"no such user", "--user none", ""},
      {"no room", "--root /", ""},
      {"killed itself", "--slice 1M --execute 'kill -9 $PPID'", ".part1"},
  };
  for (const auto& test : cases) {
    const bool full = std::string(test.what) == "no room";
    // A file system of 3M can't take 6M that don't compress.
    const std::string script = full ? "mount -t tmpfs -o size=3M none out; night F 2026-01-04"
                                    : std::string("night F 2026-01-04 ") + test.night;
    // The messages are printed only if the night succeeds, and "silent" only if it failed without
    // one, so either would spoil the expected output. What remains is the list of files. Nothing
    // can tidy up after its own kill -9, but there the name still ends in ".part1".
    EXPECT_EQ(Run("(" + script + ") 2>err && cat err; test -s err || echo silent; sleep 0.1; ls out"),
              *test.left ? std::string("F2026-01-04.ann.tgz") + test.left + "\n" : "")
        << test.what << Run("cat err");
    Run("umount out 2>/dev/null; rm -rf out; mkdir out");
  }
  // A script with a missing interpreter can't be started, which must be reported like a tar that
  // fails while it runs.
  EXPECT_EQ(Run("mkdir bin; echo '#!/missing' >bin/tar; chmod 755 bin bin/tar; PATH=$TOP/bin:$PATH;"
                "night F 2026-01-04 2>&1 | grep -o 'tar failed.*'; ls out; rm -r bin"),
            "tar failed, with status 1\n");
}

// Both ends can stall: a tar that stops itself, and a reader that takes nothing. In either case
// the archiver has to give up with status 1; otherwise timeout would end it with 124.
TEST_F(Tvotar, ACustomerWhoHaltsItHoldsUpNobody) {
  // After the first failure neither a file nor the stopped process may be left, so ls and pgrep
  // print nothing. In the second half sleep opens the pipe for reading and writing, so opening it
  // doesn't block, but nobody empties it. The 1M file is more than the pipe holds by default, and
  // writing comes to a halt.
  EXPECT_EQ(Run(R"sh(
mkdir bin; printf '#!/bin/sh\nkill -STOP $$\n' >bin/tar; chmod -R 755 bin; echo x >ann/data/page
PATH=$TOP/bin:$PATH BACKUP2_TEST_PATIENCE=1 timeout 60 $SHELL -c 'exec "$@"' - $tvotar --create $a/F2026-01-04.ann.tgz \
  --user nobody --root $r --save-listing $a/2026-01-04.ann.tgz data; echo $?; ls -A out; pgrep -u nobody -f $TOP/bin/tar
head -c 1M /dev/urandom >ann/data/large; night F 2026-01-04; echo data/large >$TOP/names; mkfifo halted; sleep 20 <>halted &
BACKUP2_TEST_PATIENCE=1 timeout 60 $tvotar --pass $TOP/names <out/F2026-01-04.ann.tgz >halted; echo $?; kill $!
)sh"),
            "tvotar: The process that reads the files is stuck\n1\ntvotar: Nobody takes the files any more\n1\n");
}

TEST_F(Tvotar, TakesInWhatOtherTarsHaveWritten) {
  // The copy lacks the deep path, the holes, the pipe and the name of 255 digits, which the oldest
  // formats have no room or no form for.
  Run(std::string(Odd) + "cp -a ann/data plain; rm -r plain/deep plain/sparse plain/pipe plain/www/0*");
  const struct {
    const char *format, *home;
  } cases[] = {{"gnu -S", "ann/data"},   {"oldgnu -S", "ann/data"},
               {"posix -S", "ann/data"}, {"posix -S --sparse-version=0.1", "ann/data"},
               {"ustar", "plain"},       {"v7", "plain"}};
  for (const auto& test : cases) {
    // The slices put together must equal the archive byte for byte; ls -v puts the tenth after the
    // ninth. The listing read from the headers has to agree with one made from the files that tar
    // unpacked. The transformed names start with "./data", which must be listed as "data".
    EXPECT_EQ(Run("home=" + std::string(test.home) + "; format='" + test.format + R"sh('
tar -czf old.tgz --hard-dereference --transform "s,^$home,./data,S" --format=$format $home
$tvotar --split $TOP/old.tgz --save-listing $a/custom.ann.tgz --slice 500 --single-part \
  --execute 'mv %p/%f %p/C.tgz%e%n; echo %c >>%p/log' $TOP/new/ann || exit
cat $(ls -v new/ann/C.tgz*) | cmp - old.tgz; sort -u new/ann/log; rm -r new
rm -rf x; mkdir x; tar -xpzf old.tgz -C x
$tvotar --create $a/C.tgz --root $TOP/x --save-listing $a/custom.x.tgz data
diff <(lines custom 1,4-7) <(zcat $a/custom.x.tgz | cut -f 1,4-7)
)sh"),
              "last_slice\noperation\n")
        << test.format;
  }
}

// Asks the same of listings and archives, then turns to damaged ones. The hook would print
// "called", and that word is missing from the expected output even for "late2", whose beginning is
// intact.
TEST_F(Tvotar, AnswersWhatPagesAndImportsAsk) {
  Run(R"sh(
mkdir -p ann/.system "ann/data/a b/c" ann/data/empty; echo '<doc/>' >ann/.system/metadata.xml; echo x >"ann/data/a b/f"; echo y >ann/data/a-b
$tvotar --create $a/C2026-01-04.ann.tgz --root $TOP/ann --slice '' --save-listing $a/custom.ann.tgz .system data
)sh");
  for (const std::string file : {"custom.ann.tgz", "C2026-01-04.ann.tgz"}) {
    // A folder shows its direct children only, and an empty one shows nothing but counts as found.
    // "dat" is just the beginning of a name and so fails. PIPESTATUS gives the status of the
    // archiver, where $? would give that of cut.
    EXPECT_EQ(Run("ask() { $tvotar \"$@\" | cut -f 1,5; echo ${PIPESTATUS[0]}; }; file=$a/" + file + R"sh(
ask --list $file; ask --extract $file --list-only; ask --extract $file --list-only .system
ask --extract $file --list-only 'data/a b/'; ask --extract $file --list-only data/empty; ask --extract $file --list-only dat
)sh"),
              R"(.system	dir
.system/metadata.xml	file
data	dir
data/a b	dir
data/a b/c	dir
data/a b/f	file
data/a-b	file
data/empty	dir
0
.system	dir
data	dir
0
.system/metadata.xml	file
0
data/a b/c	dir
data/a b/f	file
0
0
tvotar: Not in this archive: dat
1
)") << file;
  }

  // Archives that customers bring. Nothing of them gets past the folder, and no piece of a damaged one to the hook.
  EXPECT_EQ(Run(R"sh(
mkdir x; $tvotar --extract $a/C2026-01-04.ann.tgz --root $TOP/x .system/metadata.xml; (cd x; find -type f -exec cat {} +)
tar -czf foreign.tgz -C ann data; $tvotar --extract $TOP/foreign.tgz --list-only .system
ln -sf /etc/passwd ann/.system/metadata.xml; tar -czf link.tgz -C ann .system
rm -r x/.system; $tvotar --extract $TOP/link.tgz --root $TOP/x .system/metadata.xml; ls x
head -c 150 foreign.tgz >cut.tgz; head -c 1M /dev/urandom | gzip >noise.tgz; mkdir late; head -c 1M /dev/urandom >late/f
tar -czf late.tgz late; head -c 1000000 late.tgz >late2.tgz
for bad in cut noise late2; do
  $tvotar --split $TOP/$bad.tgz --save-listing $a/l.tgz --slice --single-part --execute 'echo called' $TOP/new || echo $?; done
ls new $a/l.tgz 2>&1 | sed "s,$a,\$a,"
)sh"),
            R"(<doc/>
tvotar: Not in this archive: .system
tvotar: No regular file: .system/metadata.xml
pigz: skipping: <stdin>: corrupted -- incomplete deflate data
tvotar: This is no tar archive, or a damaged one
1
tvotar: This is no tar archive, or a damaged one
1
pigz: skipping: <stdin>: corrupted -- incomplete deflate data
tvotar: This is no tar archive, or a damaged one
1
ls: cannot access 'new': No such file or directory
ls: cannot access '$a/l.tgz': No such file or directory
)");
}

/// All of them are kept until the member is handed on, and a small archive has room for any number.
TEST_F(Tvotar, HeadersAndLinesDontFillTheMemory) {
  // Tries both sides of the limit of 1048576 bytes. With its filling and header block, a text of
  // 400000 bytes takes 400896, so two make 801792 and pass, while three make 1202688 and fail. For
  // "g" only the texts count, with the same outcome. A link target of 5000 bytes is longer than a
  // path may be, so "K" fails with two already. The last file is a single line of 100M, which the
  // listing reader has to refuse.
  EXPECT_EQ(Run(R"sh(python3 - <<'END'
import gzip, tarfile
def member(name, kind, content):
  header = tarfile.TarInfo(name)
  header.type, header.size = kind, len(content)
  return header.tobuf(tarfile.USTAR_FORMAT) + content + bytes(-len(content) % 512)
record = b"400000 comment=" + bytes(399984) + b"\n"
for kind, content in ("L", bytes(400000)), ("x", record), ("g", record), ("K", b"a" * 5000):
  for count in 2, 3:
    with gzip.open(kind + str(count) + ".tgz", "wb") as archive:
      archive.write(member("long", kind.encode(), content) * count + member(".system/x", b"0", b"") + bytes(1024))
END
for kind in L x g K; do for count in 2 3; do $tvotar --list $TOP/$kind$count.tgz >x 2>&1 && echo $kind$count; done; done
head -c 100M /dev/zero | gzip >line.tgz; $tvotar --list $TOP/line.tgz 2>&1 | sed "s,$TOP,TOP,"
)sh"),
            "L2\nx2\ng2\ntvotar: The file is damaged or cut: TOP/line.tgz\n");
}

}  // namespace
