// The program as its callers run it, on a folder as storage.
#include <kit/testkit.h>
#include <unistd.h>

#include <atomic>
#include <future>
#include <vector>

namespace {

using testkit::Shell;

// What the lines of shell below have in common. Each test has an installation of its own.
constexpr char Common[] = R"sh(
export LC_ALL=C BACKUP2_COPY_TEST_PAUSE=0; day=2026-01-10
mkdir -p $TOP/p/{bin,sbin,var,tmp,etc,store}; cd $TOP/p
cp $PANEL/bin/launcher bin; ln -s $PANEL/lib lib; for name in backup2_copy jobrunner; do ln -s ../bin/launcher sbin/$name; done
copy=sbin/backup2_copy local=$TOP/p/var/backup/panvera
storage() { export BACKUP_TOKEN="type=local;path=$TOP/p/$1"; }
storage store
start() { # ARGUMENT...: a server that stays until `stop`
  rm -f in; mkfifo in; $copy --server --date $day "$@" <in & job=$!
  exec 7>in
  for i in $(seq 300); do
    test "$(readlink /proc/$job/fd/1)" = /dev/null && return
    kill -0 $job 2>/dev/null || return; sleep 0.1
  done
}
stop() { # returns when the server has ended. `flock FILE` would make the file that the server takes away
  exec 7>&-; wait $job; while test -e var/backup2_copy.pid && ! flock -n 8; do sleep 0.1; done 2>/dev/null 8<var/backup2_copy.pid
}
piece() { # FILE ARGUMENT...
  $copy --put --info-file $run/$id.info "${@:2}" $run/$1
}
backup() { # KIND DATE.USER PIECES [BASE]
  id=$2 run=$local/.run/${2#*.}; mkdir -p $run/new
  printf 'type=%s\ncreated=2026-01-01 01:00:00' $1 >$run/$id.info; test -z "$4" || printf '\nbase=%s' $4 >>$run/$id.info
  for i in $(seq $3); do
    head -c 1000 /dev/urandom >$run/F$id.tgz.part$i
    piece F$id.tgz.part$i --$(test $i = $3 && echo last_slice || echo operation) || return
  done
  finish
}
finish() {
  echo listing >$run/new/$id.tgz; piece new/$id.tgz --isolated --no-delete || return
  local dir=$local/${id#*.}/${id%%.*}; mkdir -p $dir; mv $run/new/* $dir; rm -r $run
}
old() { # USER KIND-DAY SIZE [BASE-DAY]: a finished backup of that month
  local date=2026-01-${2#?} kind=${2%??}; local dir=$1/$date
  mkdir -p $local/$dir store/$dir; touch store/$dir/$kind$date.$1.tgz
  printf '%s\n' finished=x last-slice=$dir/$kind$date.$1.tgz size=$3 type=$(test $kind = F && echo full || echo incremental) \
    ${4:+base=$1/2026-01-$4/F2026-01-$4.$1.tgz} >$local/$dir/$date.$1.info
}
left() { # the backups in the storage; here must be the same
  (cd store; find * -mindepth 1 -maxdepth 1 | sort) >there; (cd $local; find * -mindepth 1 -maxdepth 1 | sort) >here
  cmp there here; tr '\n' ' ' <there | sed 's/2026-01-//g; s/ $//'; echo
}
)sh";

// Runs the helpers of Common and then the script in one bash, and gives back all that it printed.
// The 2>&1 puts error messages into the same text, so the expected strings hold both in their
// order. The exit code is dropped: a script that cares about one has to print it with `echo $?`.
// After 120 seconds `timeout` ends the shell, so a script that hangs shows up as text cut short.
std::string Try(const std::string& script) {
  // Atomic because the table of limits further down calls this from several threads at once. Each
  // call gets a number and thereby a folder of its own, the first one 1, so their var/ folders,
  // locks and pid files don't meet.
  static std::atomic<int> count = 0;
  const std::string top = testkit::WorkDir() + "/" + std::to_string(++count);
  // The two assignments stand before the command, so bash and whatever it starts inherit them.
  // Quote keeps the whole script one argument of `bash -c`; its dollar signs are meant for the
  // inner shell.
  return Shell("TOP=" + top + " PANEL=" + testkit::PanelDir() + " timeout 120 bash -c " +
               testkit::Quote(Common + script) + " 2>&1")
      .text;
}

// Ann's size= must equal the bytes of everything in her folder of the storage, the info file
// included. Bob's piece is handed over before the server's child is killed; its successor doesn't
// know that piece, so finishing fails, while Joe's backup, begun afterwards, succeeds. For Eve the
// loop repeats `rm` until the piece has arrived, as it may still be on its way when --put returns.
// The first line of the pid file is the server's process id, which is how `pgrep -P` finds the
// child.
TEST(Copy, ABackupCountsWhenAllOfItIsStored) {
  EXPECT_EQ(Try(R"sh(
start; backup full $day.ann 3; echo $?; dir=ann/$day; ls store/$dir; cmp store/$dir/$day.ann.info $local/$dir/$day.ann.info
grep -c -e ^finished= -e ^duration= $local/$dir/$day.ann.info; grep last $local/$dir/$day.ann.info
test $(sed -n s/^size=//p $local/$dir/$day.ann.info) = $(cat store/$dir/* | wc -c) && echo size
begin() { # USER: hands over the only piece
  id=$day.$1 run=$local/.run/$1; mkdir -p $run/new; printf 'type=full\ncreated=2026-01-01' >$run/$id.info
  echo x >$run/F$id.tgz; piece F$id.tgz --last_slice
}
echo -- the client is killed; begin bob; kill -9 $(pgrep -P $(head -1 var/backup2_copy.pid)); sleep 2; finish
backup full $day.joe 1; echo $?
echo -- the storage loses a piece; begin eve; until rm store/eve/$day/F* 2>/dev/null; do sleep 0.1; done; finish
stop; ls var | grep -v lock; echo -- no server; begin eve)sh"),
            R"(0
2026-01-10.ann.info
2026-01-10.ann.tgz
F2026-01-10.ann.tgz.part1
F2026-01-10.ann.tgz.part2
F2026-01-10.ann.tgz.part3
2
last-slice=ann/2026-01-10/F2026-01-10.ann.tgz.part3
size
-- the client is killed
backup2_copy: The storage lacks 'F2026-01-10.bob.tgz'
0
-- the storage loses a piece
backup2_copy: The storage lacks 'F2026-01-10.eve.tgz'
backup
backup2_copy.log
-- no server
backup2_copy: Failed to connect to size control server socket
)");
}

/// The folder on which it was mounted is still there.
TEST(Copy, ALostDiskIsNoEmptyStorage) {
  // The limit 1:1 would let the backup of the 1st go when the server ends, as there is a newer
  // full one by then. Both days must still be listed, because the new empty folder has no
  // SERVER.txt. `ls store` adds nothing to the output: the failed upload must not leave Bob's
  // files in the folder below the mount point.
  EXPECT_EQ(Try(R"sh(
echo id=us >store/SERVER.txt; BACKUP_TOKEN="$BACKUP_TOKEN;server=us"; old ann F01 1; start --count-limit 1:1; backup full $day.ann 1
mv store disk; mkdir store; backup full $day.bob 1; ls store; stop; ls $local/ann)sh"),
            "backup2_copy: Failed upload: The storage's folder doesn't say that it is this server's: its disk may be "
            "missing\n2026-01-01\n2026-01-10\n");
}

// A plain file takes the folder's place for about a second, so nothing can be stored under that
// path. It has to be removed before the folder is moved back, since `mv` doesn't replace a file
// with a folder. The pause is raised from Common's 0 to 1 for this test.
TEST(Copy, ADiskOnTheNetworkMayBeBackSoon) {
  EXPECT_EQ(Try(R"sh(
export BACKUP2_COPY_TEST_PAUSE=1; echo id=us >store/SERVER.txt; BACKUP_TOKEN="$BACKUP_TOKEN;server=us"; start
mv store disk; touch store; (sleep 1; rm store; mv disk store) & backup full $day.ann 1; echo $?; stop; left)sh"),
            "0\nann/10\n");
}

TEST(Copy, AFullOrBrokenStorageFailsInWords) {
  // Mounting needs root, and so does the last part, which takes away the right to change owners.
  // Everything is skipped then, also the steps that would work without it.
  if (geteuid() != 0) GTEST_SKIP() << "Only root makes a small disk";
  // Four old backups fill 8,000,000 of 10,485,760 bytes, and Joe's piece needs 5,000,000. Without
  // the oldest one about 4,480,000 are free, without the two oldest 6,480,000, so the 3rd and 4th
  // stay. With the limit of 5000, Eve's 3000 bytes and Bob's 1000 and more leave too little for
  // Joe's 2000; they would fit if Eve's unfinished backup didn't count. The mount on the folder of
  // the 1st keeps it from being removed: the 2nd still goes, and the next server takes the 1st
  // after the unmount.
  EXPECT_EQ(Try(R"sh(
mount -t tmpfs -o size=10m none store; run=$TOP/p; mkdir new
for i in 1 2 3 4; do old ann F0$i 2000000; head -c 2000000 /dev/zero >store/ann/2026-01-0$i/F2026-01-0$i.ann.tgz; done
start --count-limit 9:9; id=$day.joe; printf 'type=full\ncreated=2026-01-01' >$id.info; head -c 5000000 /dev/zero >F$id.tgz
piece F$id.tgz --last_slice; echo >new/$id.tgz; piece new/$id.tgz --isolated; ls store/ann store/joe/*
id=$day.ann; printf 'type=full\ncreated=2026-01-01' >$id.info; head -c 12000000 /dev/zero >store.big
cp store.big F$id.tgz; piece F$id.tgz --last_slice --no-delete; echo $?; finish; ls F*; umount store
echo -- no folder; rmdir store; touch store; id=$day.bob; cp $day.ann.info $id.info; echo x >F$id.tgz; piece F$id.tgz --last_slice
finish 2>&1 | cut -c-28; ls F*bob*; grep -c 'Attempt: . of 3' var/backup2_copy.log
stop; rm -r $local; start --size-limit 1000; cp store.big F$day.eve.tgz; $copy --put $TOP/p/F$day.eve.tgz; ls F*eve*; stop
echo -- room for one that is on its way; rm store; mkdir store; start --size-limit 5000; head -c 3000 /dev/zero >F$day.eve.tgz
$copy --put $TOP/p/F$day.eve.tgz; backup full $day.bob 1; head -c 2000 /dev/zero >F$day.joe.tgz; $copy --put $TOP/p/F$day.joe.tgz; stop
echo -- it keeps an old one; rm -r $local; for i in 1 2 3; do old ann F0$i 1; done; mount -t tmpfs none store/ann/2026-01-01
start --count-limit 1; stop; umount store/ann/2026-01-01; ls store/ann; start --count-limit 1; stop; ls store/ann
echo -- as on many network disks no file can be given away; copy="setpriv --bounding-set=-chown --inh-caps=-chown $copy"
start; backup full $day.daemon 1; stop; ls store/daemon)sh"),
            R"(store/ann:
2026-01-03
2026-01-04

store/joe/2026-01-10:
2026-01-10.joe.info
2026-01-10.joe.tgz
F2026-01-10.joe.tgz
0
backup2_copy: Failed upload: Upload failed: the storage is full
F2026-01-10.ann.tgz
F2026-01-10.ann.tgz.attempts
-- no folder
backup2_copy: Failed upload:
F2026-01-10.bob.tgz.attempts
3
backup2_copy: No disk space left on storage. Size limit: 1000
F2026-01-10.eve.tgz
-- room for one that is on its way
backup2_copy: No disk space left on storage. Size limit: 5000
-- it keeps an old one
2026-01-01
2026-01-03
2026-01-03
-- as on many network disks no file can be given away
2026-01-10
)");
}

// Here the storage is a server of the customer's own, which may not even read.
TEST(Copy, ServersThatStallHoldUpNobodyElse) {
  EXPECT_EQ(Try(R"sh(
mkdir tools; PATH=$PWD/tools:$PATH; export BACKUP2_TEST_PATIENCE=2
printf '#!/bin/sh\nfor last; do :; done; case $last in *"cat > "*F*ann*) exec sleep 90;; esac; exec sh -c "$last"' >tools/ssh
chmod +x tools/*; export BACKUP_TOKEN="type=sftp;url=own;path=$TOP/p/store"
start; backup full $day.ann 2 & ann=$!; until pgrep -f "^sleep 90" >/dev/null; do sleep 0.1; done
backup full $day.bob 2; echo $?; kill -0 $ann && echo ann still waits; wait $ann; ls store store/bob/$day
$copy --clear; ls $local
echo -- the next night; timeout 2 $copy --server --date 2026-01-11 </dev/null; echo $?
echo -- another storage has a server of its own; storage store; timeout 2 $copy --server --date $day </dev/null; echo $?; stop)sh"),
            R"(0
ann still waits
backup2_copy: Failed upload: Can't store 'ann/2026-01-10/F2026-01-10.ann.tgz.part1' on own: -1
store:
bob

store/bob/2026-01-10:
2026-01-10.bob.info
2026-01-10.bob.tgz
F2026-01-10.bob.tgz.part1
F2026-01-10.bob.tgz.part2
backup2_copy: This storage can only be emptied on its own server
bob
-- the next night
0
-- another storage has a server of its own
124
)");
}

// Many servers let no more than five or eight in from one address.
TEST(Copy, AsManyBackupsAsThereAreShareAFewConnections) {
  // Each call of the false ssh leaves a file in at/ while it runs and notes how many there are;
  // the sleep makes calls overlap. The highest count must be exactly 3 for eight backups at once,
  // so connections are both limited and used side by side. `wait` names the jobs because a bare
  // one would also wait for the server, which stays until `stop`.
  EXPECT_EQ(Try(R"sh(
mkdir tools at; PATH=$PWD/tools:$PATH; export BACKUP_TOKEN="type=sftp;url=own;path=$TOP/p/store"
printf '#!/bin/sh\ntouch at/$$; ls at | wc -l >>most; sleep 0.1; for last; do :; done; sh -c "$last"; code=$?; rm at/$$; exit $code' >tools/ssh
chmod +x tools/ssh; start
for user in $(seq 8); do (backup full $day.u$user 1) & jobs="$jobs $!"; done; wait $jobs; stop
ls store/*/*/*.info | wc -l; sort -n most | tail -1)sh"),
            "8\n3\n");
}

// It can take minutes to show that a storage is away, and each customer's backup needs it.
TEST(Copy, AStorageThatIsAwayIsAskedOnceForAllWhoWait) {
  // The first caller starts a server that hangs in ssh until the file "go" exists. The loop waits
  // until both others have the lock's file open, and the half second lets them find the pid file
  // taken. Only then do they count as having waited, and accept that server's failure as their
  // own; otherwise they would start another and the count would exceed 2. The fourth caller comes
  // later, hasn't waited and asks anew, which makes 4.
  EXPECT_EQ(Try(R"sh(
mkdir tools; PATH=$PWD/tools:$PATH
printf '#!/bin/sh\necho asked >>calls; until [ -e go ]; do sleep 0.1; done; exit 255' >tools/ssh; chmod +x tools/ssh
export BACKUP_TOKEN="type=sftp;url=own;path=$TOP/p/store;server=id"
ask() { $copy --server --date $day </dev/null 2>/dev/null & }
ask; until [ -e calls ]; do sleep 0.1; done; ask; second=$!; ask
until ls -l /proc/{$second,$!}/fd 2>/dev/null | grep -c backup2_copy.lock | grep -q 2; do sleep 0.1; done
sleep 0.5; touch go; wait; wc -l <calls; ask; wait; wc -l <calls)sh"),
            "2\n4\n")
      << "for the server's file, and for the list";
}

/// Which backups of a storage stay. Sizes and days are short, see `old`.
TEST(Copy, OldBackupsGoButNoneThatAnotherNeeds) {
  // One full backup of the 4th and three incremental ones that each rest on it, not on one
  // another. So the 5th can go without harm to the 6th, but the 4th has to stay as long as one of
  // them does.
  const std::string week = "old ann F04 1; old ann I05 1 04; old ann I06 1 04; old ann I07 1 04; ";
  // The limit 2:2 keeps the full ones of the 2nd and 4th and the incremental ones of the 6th and
  // 7th. With 1:3 the 6th is the full one that counts, and the 4th stays beside it for the 7th.
  // Eight backups of 100 make 800; under a limit of 500 they shrink to 400, oldest days first for
  // both users. The server's day is the 10th: a backup marked deleted on the 1st goes, one marked
  // on the 9th stays.
  const struct {
    // Shell that runs before the server starts, the arguments of `start`, and the whole expected
    // output without its last line break. An error message of the server comes first in it, then
    // the line of `left`.
    std::string before, limits, after;
  } cases[] = {
      {"old ann F01 1; old ann F02 1; " + week, "--count-limit 2:2", "ann/02 ann/04 ann/06 ann/07"},
      {week, "--count-limit 1", "ann/04 ann/07"},
      {week, "--count-limit 0:0", "ann/04 ann/05 ann/06 ann/07"},
      // After a change of the password the newest one can rest on an older full one.
      {"old ann F04 1; old ann F05 1; old ann F06 1; old ann I07 1 04", "--count-limit 1:3", "ann/04 ann/06 ann/07"},
      {"old ann F01 1; old ann F02 1; old ann F03 1; exec 9>$local/ann/2026-01-01/.backup.inuse; flock -s 9",
       "--count-limit 1", "ann/01 ann/03"},
      {"mkdir -p var/run/restore2; for state in ann=PRE bob=ERR; do echo status=${state#*=}"
       " >var/run/restore2/restore2.${state%=*}; done; old ann F01 1; old ann F02 1; old bob F01 1; old bob F02 1",
       "--count-limit 1", "ann/01 ann/02 bob/01 bob/02"},
      {"for i in 1 2 3 4; do old ann F0$i 100; old bob F0$i 100; done", "--size-limit 500",
       "ann/03 ann/04 bob/03 bob/04"},
      {"old ann F01 900", "--size-limit 500",
       "backup2_copy: Failed to start size control server: No space left. But all backups are locked\nann/01"},
      {"old ann F01 1; echo deleted=2026-01-01 >>$local/ann/*/*.info; old bob F01 1", "--count-limit 1:2", "bob/01"},
      {"old ann F01 1; old ann I02 1 01; echo deleted='2026-01-09 04:00:00' | tee -a $local/ann/*/*.info >there",
       "--count-limit 1:2", "ann/01 ann/02"},
  };
  std::vector<std::future<std::string>> runs;
  // The lambda refers to the array's element itself, which outlives all runs, so a reference is
  // enough. Without std::launch::async the library could put a run off until its get, and they
  // would follow one another.
  for (const auto& c : cases)
    runs.push_back(
        std::async(std::launch::async, [&c] { return Try(c.before + "\nstart " + c.limits + "; stop; left"); }));
  // Results are fetched in the order of the table, so each is compared with its own case whichever
  // ends first. A failure also prints the preparation, since the row can't be told from the line.
  for (size_t i = 0; i < runs.size(); ++i) EXPECT_EQ(runs[i].get(), cases[i].after + "\n") << cases[i].before;
}

// While room is made it can be away for a moment, or keep files that its log-in doesn't own.
TEST(Copy, WhatAStorageKeepsStaysABackupAndNoNewerOneGoesForIt) {
  // Four backups of 100 and a new file of 200 exceed 500, but while "away" exists every ssh call
  // fails, so all four stay finished. Later only removals in the folder of the 5th fail: with 1:2
  // it is the one to go and stays, and the 6th isn't taken instead. With 1:1 the 6th goes in its
  // own right. In the second half the files of the 1st can be deleted but not its folder; it no
  // longer counts, and 300 and 200 just fit.
  EXPECT_EQ(Try(R"sh(
mkdir tools; PATH=$PWD/tools:$PATH; export BACKUP_TOKEN="type=sftp;url=own;path=$TOP/p/store"
printf '#!/bin/sh\n[ ! -e away ] || exit 255; for last; do :; done; case $last in "rm "*-05/*) exit 1;; esac; exec sh -c "$last"' >tools/ssh
chmod +x tools/ssh; old ann F04 100; for day_ in 05 06 07; do old ann I$day_ 100 04; done
finished() { grep -l finished $local/ann/*/*.info | cut -d/ -f 9- | grep -o '..\.ann' | tr '\n' ' '; echo; }
start --size-limit 500; touch away; head -c 200 /dev/zero >F$day.ann.tgz; $copy --put $TOP/p/F$day.ann.tgz; stop; finished
rm away; start --count-limit 1:2; stop; finished; start --count-limit 1:1; stop; finished
echo -- back in the same night, but some folders stay; rm -r $local store/*; for day_ in 01 02 03 04; do old ann F$day_ 100; done
sed -i 's/-05/-01/; s/"rm "/"rm -rf "/' tools/ssh; start --size-limit 500; head -c 200 /dev/zero >F$day.bob.tgz
touch away; $copy --put $TOP/p/F$day.bob.tgz; rm away; $copy --put $TOP/p/F$day.bob.tgz; stop; finished)sh"),
            R"(backup2_copy: No space left, and the storage deletes no older backup. It may be away
04.ann 05.ann 06.ann 07.ann 
04.ann 05.ann 06.ann 07.ann 
04.ann 05.ann 07.ann 
-- back in the same night, but some folders stay
backup2_copy: No space left, and the storage deletes no older backup. It may be away
02.ann 03.ann 04.ann 
)");
}

// VmHWM is the highest memory use of the process in kB, and awk prints the line only above 100000,
// so silence means success. If the server hadn't started, the errors of `head` or `awk` would be
// in the output and fail the test. `stop` can't be used: it watches the pid file without the
// "#ann" that a server with --storage has.
TEST(Copy, ACustomersStorageTakesLittleMemory) {
  EXPECT_EQ(Try(R"sh(
local=$local.private/ann dir=$local/1900-01-01; mkdir -p $dir
for i in $(seq 40); do printf 'finished=x\ntype=full\ndeleted=1' >$dir/1900-01-01.gone$i.info; done
start --path $local --storage ann
awk '/VmHWM/ && $2 > 100000' /proc/$(head -1 var/backup2_copy.pid#ann)/status; exec 7>&-; wait $job)sh"),
            "");
}

// Without --force a full backup with a dependent is refused. With it, a lock on either of the two
// must keep both; opening descriptor 9 anew releases the first lock. In the old layout Eve's three
// pieces go and Eva's file stays. The lines in .cleanup are a storage and a backup, split by a
// tab: unfinished Eve and Joe are removed, the finished one of the 8th isn't, and the line with an
// unknown type is kept. The last `ls` prints not even headings, as both folders are gone.
TEST(Copy, DeletionTakesDependentsOrNothing) {
  EXPECT_EQ(Try(R"sh(
old ann F04 1; old ann I05 1 04; old ann F08 1; old bob F04 1; full=$local/ann/2026-01-04/2026-01-04.ann.info
del() { $copy --delete "$@" 2>&1 | sed "s,/.*/,,"; left; }
del $full; exec 9>$local/ann/2026-01-05/.backup.inuse; flock -s 9; del --force $full
exec 9>$local/ann/2026-01-04/.backup.inuse; flock -s 9; del --force $full; exec 9>&-
start --count-limit 9:9; BACKUP_TOKEN= del $full; BACKUP_TOKEN= del --force $full; stop
echo -- old layout; cd store; touch F2026-01-01.eve.tgz.part{1,2,3} 2026-01-01.eve.{tgz,info} F2026-01-01.eva.tgz; cd ..
printf 'last-slice=F2026-01-01.eve.tgz.part3' >$local/2026-01-01.eve.info; touch $local/2026-01-01.eve.tgz
$copy --delete $local/2026-01-01.eve.info; echo type=custom >$local/custom.eve.info; $copy --delete $local/custom.eve.info; ls $local; ls store
echo -- broken off; old eve F01 1; sed -i /finished/d $local/eve/*/*.info; touch store/eve/2026-01-01/F2026-01-01.eve.tgz.part2
mkdir -p store/joe/2026-01-01; touch store/joe/2026-01-01/{2026-01-01.joe.info,F2026-01-01.joe.tgz.part1}.new
for line in "$BACKUP_TOKEN	2026-01-01.joe" "$BACKUP_TOKEN	2026-01-01.eve" "$BACKUP_TOKEN	2026-01-08.ann" "type=local;path=/	" "type=gone	2026-01-08.bob"
do echo "$line"; done >$local/.cleanup
start --count-limit 9:9; stop; left; cat $local/.cleanup; grep -c "Failed to remove" var/backup2_copy.log
BACKUP_TOKEN= $copy --clear; left; $copy --clear; echo $?; ls store $local 2>/dev/null)sh"),
            R"(backup2_copy: Failed to delete backup. Depended backup '2026-01-05.ann.info' still exists
ann/04 ann/05 ann/08 bob/04
backup2_copy: Backup '2026-01-05.ann.info' is in use
ann/04 ann/05 ann/08 bob/04
backup2_copy: Backup '2026-01-04.ann.info' is in use
ann/04 ann/05 ann/08 bob/04
backup2_copy: Failed to delete backup. Depended backup '2026-01-05.ann.info' still exists
ann/04 ann/05 ann/08 bob/04
ann/08 bob/04
-- old layout
ann
bob
F2026-01-01.eva.tgz
ann
bob
-- broken off
ann/08 bob/04
type=gone	2026-01-08.bob
0
backup2_copy: Unknown storage type ''
ann/08 bob/04
0
)");
}

// It was on its way when the machine's snapshot was taken, and the storage has had all of it since.
TEST(Copy, ABackupOutlivesTheReturnToASnapshotOfItsNight) {
  // Both backups are listed for cleaning up and unknown here. Ann's info file with its finished=
  // lies in the storage, so hers survives; Bob's has none there and is removed. That the last `ls
  // -A` prints nothing shows that .cleanup is gone as well once its lines are dealt with.
  EXPECT_EQ(Try(R"sh(
for user in ann bob; do old $user F04 1; echo "$BACKUP_TOKEN	2026-01-04.$user" >>$local/.cleanup; done
mv $local/ann/*/*.info store/ann/*; rm -r $local/{ann,bob}; start --count-limit 9:9; stop; ls store/*/*; ls -A $local)sh"),
            R"(2026-01-04.ann.info
F2026-01-04.ann.tgz
)");
}

TEST(Copy, AnotherServersFolderIsLeftAlone) {
  // In the first two rounds neither the limit nor --delete may change anything, here or there. In
  // the third the limit takes Ann's 4th and --delete Bob's 5th. The rescan then drops Bob's
  // remaining backup, which the storage lacks, but keeps his empty folder, and takes nothing over
  // from SERVER-far.
  EXPECT_EQ(Try(R"sh(
old ann F04 1; old ann F08 1; old bob F04 1; old bob I05 1 04; BACKUP_TOKEN="$BACKUP_TOKEN;server=us"
for id in "" them us; do
  echo "-- '$id'"; test -z "$id" || printf "id=$id\nname=$id.example\n" >store/SERVER.txt
  start --count-limit 1; stop; $copy --delete $local/bob/2026-01-05/2026-01-05.bob.info; left
done
echo -- cleared by hand; rm -r store/bob/*; mkdir -p store/SERVER-far/eve/2026-01-04
$copy --server --rescan; echo $?; (cd $local; find * -type d))sh"),
            R"(-- ''
backup2_copy: Failed to start size control server: The storage's folder doesn't say that it is this server's: its disk may be missing
backup2_copy: The storage's folder doesn't say that it is this server's: its disk may be missing
ann/04 ann/08 bob/04 bob/05
-- 'them'
backup2_copy: Failed to start size control server: The storage's folder belongs to another server, them.example
backup2_copy: The storage's folder belongs to another server, them.example
ann/04 ann/08 bob/04 bob/05
-- 'us'
ann/08 bob/04
-- cleared by hand
0
ann
ann/2026-01-08
bob
)");
}

TEST(Copy, FilesComeBack) {
  // The size filter of `find` lets through files of at most 1000 bytes, which is what `backup` put
  // into each piece. After a rescan the listings must equal those from before, except for "undo",
  // which is left alone; strays and .new files aren't taken over. An empty storage makes it fail
  // and keep what is here. Info files that are too large, or have too long a line, fail too.
  // Encrypted backups without seals are marked unproven, and unencrypted ones when everybody may
  // write to the storage's folder (777, not 755).
  EXPECT_EQ(Try(R"sh(
BACKUP_TOKEN="$BACKUP_TOKEN;arch_password=$(printf 'long secret' | base64)"
start --count-limit 9:9; backup full $day.ann 2; backup full $day.bob 1; stop; ls store/ann/$day
get() { ORIGWD= $copy --get $TOP/p/back//$1; echo $?; }
get ann/$day/F$day.ann.tgz.aes.part1; get ann/$day/F$day.ann.tgz.aes.part3 2>/dev/null; find back -type f -size -1001c | sort
sed -i '1i changed=x' $local/ann/$day/$day.ann.info; $copy --update $local/ann/$day/$day.ann.info; grep changed store/ann/$day/*.info
echo -- rescan; mv $local before; mkdir -p $local/{undo,.run,gone/2026-01-01}; cp -r before/bob $local; touch $local/bob/$day/stray
touch store/ann/$day/{$day.ann.info,F$day.ann.tgz.aes.part2}.new
$copy --server --rescan; diff -r before var/backup/panvera
storage empty; mkdir empty; $copy --server --rescan; echo $?; diff -r before var/backup/panvera
mv $local new; mkdir -p empty/ann $local; $copy --server --rescan; echo $?; rm -r $local; mv new $local
echo -- too large; storage store; rm -r $local/ann; mv store/ann/$day/$day.ann.info large; truncate -s 9M store/ann/$day/$day.ann.info
$copy --server --rescan; echo $?; ls $local/ann/$day; (cat large; printf '\ndate=%09999d') >store/ann/$day/$day.ann.info
$copy --server --rescan; echo $?; ls $local/ann/$day; mv -f large store/ann/$day/$day.ann.info
echo -- another password; storage store; rm -r $local/ann; $copy --server --rescan; ls $local/ann/$day; cut -d= -f1 $local/.encrypted_indexes
echo -- deleted while another storage was in use; rm -r $local/{ann,bob}; printf 'bob=2026-02-01 00:00:00' >$local/.deleted
$copy --server --rescan; grep -hE 'created|deleted' $local/{ann,bob}/$day/*.info
echo -- without seals
for change in s/^seals=.*/seals=/ /^seals=/d; do
  sed -i $change store/ann/$day/*.info; rm -r $local/{ann,bob}; $copy --server --rescan; (cd $local; grep -r unproven)
done
echo -- not encrypted; cp before/ann/$day/$day.ann.tgz store/ann/$day; sed -i 's/\.aes.*//; /^key_hash=/d' store/ann/$day/*.info
BACKUP_TOKEN="$BACKUP_TOKEN;arch_password=eA=="
for mode in 755 777; do
  chmod $mode store; rm -r $local/ann; $copy --server --rescan; grep -h -e unproven -e last $local/ann/$day/*.info
done
echo -- in place of one that is known; cp store/ann/$day/$day.ann.* store; $copy --server --rescan; ls $local
)sh"),
            R"(2026-01-10.ann.info
2026-01-10.ann.tgz.aes
F2026-01-10.ann.tgz.aes.part1
F2026-01-10.ann.tgz.aes.part2
0
1
back/ann/2026-01-10/F2026-01-10.ann.tgz.aes.part1
back/ann/2026-01-10/F2026-01-10.ann.tgz.aes.part3.attempts
changed=x
-- rescan
Only in var/backup/panvera: undo
1
Only in var/backup/panvera: undo
0
-- too large
1
1
-- another password
2026-01-10.ann.info
2026-01-10.ann.tgz.aes
ann/2026-01-10/2026-01-10.ann.tgz.aes
-- deleted while another storage was in use
created=2026-01-01 01:00:00
deleted=2026-02-01 00:00:00
-- without seals
ann/2026-01-10/2026-01-10.ann.info:unproven=yes
ann/2026-01-10/2026-01-10.ann.info:unproven=yes
-- not encrypted
last-slice=ann/2026-01-10/F2026-01-10.ann.tgz
last-slice=ann/2026-01-10/F2026-01-10.ann.tgz
unproven=yes
-- in place of one that is known
ann
bob
undo
)");
}

}  // namespace
