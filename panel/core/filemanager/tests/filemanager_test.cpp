/*
 * Sends requests to a running panel and compares its answers, and what is then on the disk, with
 * what each caller may do. Bob and eve are hosting users, adam is an administrator, and a request
 * without su has the whole disk. The accounts are made once and shared by the tests, so each test
 * works under file names of its own. Most go through the command line; the last one uses a
 * browser, as the form's digest matters there.
 */
#include <gmock/gmock.h>

#include "kit/browser.h"
#include "kit/panel.h"

namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

class Files : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({})) return;
    for (const char* user : {"bob", "eve"}) AddUser(user);
    Must("admin.edit sok=ok name=adam passwd=adam-secret");
    As("eve", "echo private >private");
  }

  // A failed command marks the test as failed but doesn't stop it; the text comes back either way.
  static std::string Sh(const std::string& line) {
    const auto done = InPanel(line);
    EXPECT_EQ(done.code, 0) << line << ": " << done.text;
    return done.text;
  }
  // The umask makes the modes that tests expect certain, and the bare cd lets their relative names
  // begin at the user's home.
  static std::string As(const std::string& user, const std::string& line) {
    return Sh("runuser -u " + user + " -- sh -c " + testkit::Quote("umask 022; cd; " + line));
  }
};

TEST_F(Files, EachLevelHasItsOwnTop) {
  As("bob", "mkdir -p top/in && echo 12345 >top/file && ln -s in top/link");
  // The size is 6 because echo adds a line end to the five digits.
  const auto rows =
      AllOf(ContainsRegex("\nin +dir"), ContainsRegex("\nfile +file +6 +644"), ContainsRegex("\nlink +link"));
  // One folder, asked for in four ways. Bob's paths are cut at his home, even when he gives an
  // absolute one; the others see it from the root of the disk.
  for (const auto& [request, shown] : {std::pair{"su=bob elid=top", "/top"},
                                       {"su=bob path=/var/www/bob/data/top/", "/top"},
                                       {"su=adam plid=/var/www/bob elid=data/top", "/var/www/bob/data/top"},
                                       {"path=/var/www/bob/data/top", "/var/www/bob/data/top"}}) {
    EXPECT_THAT(Must(std::string("file ") + request), rows) << request;
    EXPECT_THAT(Must(std::string("-o xml file ") + request), HasSubstr(std::string("<plid>") + shown + "</plid>"));
  }
  // This folder lies above the homes, so adam gets only the names that lead to one, without size
  // or time, and nothing else that is in it.
  EXPECT_THAT(Must("file su=adam path=/var/www"), HasSubstr("type\nbob   dir\neve   dir\nplid"));
  EXPECT_THAT(Must("file"), HasSubstr("\netc "));
}

TEST_F(Files, AHugeFolderIsCutOff) {
  As("bob", "mkdir huge && cd huge && seq 12000 | xargs touch");
  // Reading stops at 10001 entries, and the one too many raises the limit after 10000 rows. Both
  // the rows and the banner must arrive.
  EXPECT_EQ(Sh("sbin/axoctl -m panvera -o xml file su=bob elid=huge | xmllint --xpath "
               "'concat(count(//elem), //banner/@id)' -"),
            "10000recordlimit\n");
}

TEST_F(Files, NobodyGetsFurtherThanHisOwnRights) {
  As("bob", "ln -s /var/www/eve/data door && ln -s /var/www/eve/data/private key && mkfifo pipe && mkdir -p own/roots");
  // Root makes these, so bob can't read "closed", can read but not write "fixed", and can't empty
  // "roots".
  Sh("cd /var/www/bob/data; echo private >closed; chmod 600 closed; echo fixed >fixed; chmod 644 fixed; "
     "chown root: own/roots; touch own/roots/file");
  // Each must fail for its own reason: a way out of the home, a name that merely begins like it
  // (data2), a link at the end or on the way, a pipe, or missing rights. The link is refused to
  // the super administrator as well.
  for (const std::string request : {"file su=bob elid=../../eve/data",
                                    "file su=bob path=/var/www/eve/data",
                                    "file su=bob elid=door",
                                    "file su=bob path=/var/www/bob/data2",
                                    "file su=adam path=/etc",
                                    "file path=/var/www/bob/data/door",
                                    "file.edit su=bob elid=key",
                                    "file.edit su=bob elid=door/private",
                                    "file.edit su=bob elid=pipe",
                                    "file.edit su=bob elid=closed",
                                    "file.edit su=adam elid=/var/www/bob/data/closed",
                                    "file.edit elid=/var/www/bob/data/key sok=ok file_text=x",
                                    "file.edit su=bob elid=fixed sok=ok file_text=x",
                                    "file.edit su=bob sok=ok name=key file_text=x",
                                    "file.edit su=bob sok=ok plid=own/roots name=new file_text=x",
                                    "file.delete su=bob elid=door/private",
                                    "file.delete su=bob elid=own",
                                    "file.delete su=bob plid=own elid=.",
                                    "file.delete su=adam plid=/var/www/bob elid=data",
                                    "file.avcheck su=bob elid=door/private"})
    EXPECT_NE(Call(request).code, 0) << request;
  // Opening a text takes no right to write, unlike saving it above.
  EXPECT_THAT(Must("file.edit su=bob elid=fixed"), HasSubstr("file_text: fixed"));
  // Both are links into eve's home. Only the links may go, so her file is read afterwards.
  Must("file.delete su=bob 'elid=door, key'");
  EXPECT_EQ(As("eve", "cat private"), "private\n");
  EXPECT_THAT(Must("file.edit elid=/var/www/bob/data/closed"), HasSubstr("private"));
}

TEST_F(Files, ATextKeepsItsOwnerRightsAndLineEnds) {
  // The last three can't be edited: one holds a null byte, one a byte that isn't UTF-8, and one is
  // a single byte over the limit of 2097152.
  As("bob",
     "printf 'a\\r\\n' >dos; echo a >unix; chmod 750 unix; printf 'a\\0' >zero; printf '\\344' >latin; "
     "yes | head -c 2097153 >large");
  for (const std::string file : {"dos", "unix"})
    Must("file.edit sok=ok plid=/var/www/bob/data \"file_text=$(printf ' 1\\r\\n2 ')\" elid=" + file);
  Must("file.edit sok=ok plid=/var/www/bob/data name=roots file_text=");
  Must("file.edit sok=ok su=bob name=bobs file_text=x");
  // The first file keeps its carriage return and the second gets none, though both were sent the
  // same text. The spaces at its ends survive, mode 750 stays, and what root made belongs to bob.
  EXPECT_EQ(As("bob", "cat dos unix bobs; stat -c ' %U %a' unix roots bobs"),
            " 1\r\n2  1\n2 x bob 750\n bob 644\n bob 644\n");
  // A line has ten bytes, as the ä takes two, so 209715 of them end two bytes below the limit. The
  // last command fails if a log holds the text.
  Sh("yes pässword | head -c 2097150 >/tmp/text; sbin/axoctl -m panvera file.edit sok=ok su=bob elid=bobs file_text=@ "
     "</tmp/text; grep -c pässword /var/www/bob/data/bobs | grep -x 209715; ! grep -l ssword%0A var/*.log");
  // Saving is refused too, since Set reads the old text before it writes.
  for (const std::string file : {"zero", "latin", "large"}) {
    EXPECT_THAT(Call("file.edit su=bob elid=" + file).text, HasSubstr("can't be changed here")) << file;
    EXPECT_NE(Call("file.edit su=bob sok=ok file_text=x elid=" + file).code, 0) << file;
  }
}

TEST_F(Files, AGroupIsDeletedWholeOrNotAtAll) {
  As("bob", "mkdir -p del/tree/deep && touch del/tree/deep/f del/a 'del/a, b' 'del/, a'");
  // The missing name comes last, so the first two are already marked for removal when the request
  // fails, and must still be there.
  EXPECT_NE(Call("file.delete su=bob plid=/del 'elid=tree, a, missing'").code, 0);
  EXPECT_EQ(As("bob", "ls -A del; ls del/tree/deep"), ", a\na\na, b\ntree\nf\n");
  EXPECT_THAT(Must("-o xml file su=bob elid=del"), HasSubstr("<name orig=\"./, a\">, a</name>"));
  // Within a list, ", , " stands for a ", " that belongs to a name. This is the one file ", a",
  // and the next request names "tree" and "a, b".
  Must("file.delete su=bob plid=/del 'elid=./, , a'");
  Must("file.delete su=bob plid=/del 'elid=tree, a, , b'");
  EXPECT_EQ(As("bob", "ls -A del"), "a\n");
  As("bob", "mkdir -m 0 del/shut");
  EXPECT_THAT(Call("file.delete su=bob plid=/del elid=shut").text, HasSubstr("can't be deleted"));
  // The third field is the effective id. After all these refusals no thread of the panel may still
  // act as a user.
  EXPECT_EQ(Sh("awk '/^[UG]id:/ {print $3}' /proc/$(cat var/panvera.pid)/task/*/status | sort -u"), "0\n");
}

TEST_F(Files, ASearchForVirusesRunsAsTheOwnerNowOrAsHisJob) {
  // A shell would split or expand these names unless they are escaped.
  const std::string files = " su=bob 'plid=/a b&c' 'elid=x;$y'";
  As("bob", "mkdir 'a b&c' && touch 'a b&c/x;$y'");
  EXPECT_THAT(Call("file.avcheckparams sok=ok optype=now" + files).text, HasSubstr("no virus scanner"));
  Sh("printf '#!/bin/sh\\nfor last; do :; done\\n[ $(id -un) != eve ] || { yes | head -c 9M; kill -STOP $$; }\\n"
     "echo \"$last: $(id -un) FOUND\"; exit 1\\n' >/usr/bin/clamscan; chmod 755 /usr/bin/clamscan");
  Must("file.avcheck sok=ok su=eve");  // she keeps only herself waiting, and fills no disk
  // Of those 9 MB just 300000 bytes are kept.
  EXPECT_TRUE(Soon("stat -c %s var/usrtmp/panvera/eve/avreport.words", "300000\n"));

  Must("file.avcheckparams sok=ok optype=now" + files);
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera -o xml file su=bob", "/var/www/bob/data/a b&amp;c/x;$y: bob FOUND"));
  EXPECT_THAT(Must("-o xml file su=eve"), Not(HasSubstr("FOUND")));
  // An id that doesn't begin with the report's own leaves the report alone.
  Must("dismiss su=bob id=other_fileaxo_avreport");
  EXPECT_THAT(Must("-o xml file su=bob"), HasSubstr("bob FOUND"));
  Must("dismiss su=bob id=fileaxo_avreport_found");
  EXPECT_THAT(Must("-o xml file su=bob"), Not(HasSubstr("FOUND")));
  // Closing one report doesn't hide the next.
  ASSERT_TRUE(Soon("sbin/axoctl -m panvera file.avcheck sok=ok" + files));
  EXPECT_TRUE(Soon("sbin/axoctl -m panvera -o xml file su=bob", "bob FOUND"));

  // Status 0 alone would count as clean; the scanner's error in the text must turn it into a
  // failure.
  Sh("printf '0\\nLibClamAV Error: Can\\047t create temporary directory\\n' >var/usrtmp/panvera/bob/avreport");
  EXPECT_THAT(Must("-o xml file su=bob"), HasSubstr("fileaxo_avreport_failed"));

  EXPECT_THAT(Sh("ls var/run"), Not(HasSubstr("bob")));  // it stays when he has gone

  Must("file.avcheckparams sok=ok optype=schedule run_every=every_day time_hour=4 time_min=5" + files);
  EXPECT_THAT(Must("scheduler su=bob"), AllOf(HasSubstr("/bin/clamscan"), HasSubstr("with clamscan, since 20")));
  EXPECT_NE(Call("file.avcheckparams sok=ok optype=later" + files).code, 0);
}

TEST_F(Files, SomebodyWalksToAFileAndChangesIt) {
  // A browser drops a line end right at the start of a textarea, and would show a bare &amp; as &.
  // Either would spoil the file on saving.
  As("bob", "mkdir -p walk/in && printf '\\n<b>&amp;\\n' >walk/in/page.html");
  testkit::Browser browser(system());
  LogIn(browser, "bob");
  browser.Press("nav a[href='?func=file']");
  for (const std::string name : {"walk", "in", "page.html"}) browser.Press("tr:has([value='" + name + "']) a");
  EXPECT_THAT(browser.Text("h1"), HasSubstr("page.html"));
  browser.Eval("document.querySelector('textarea').value += 'more'");
  // Somebody else has saved it meanwhile.
  As("bob", "echo others >walk/in/page.html");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text(".notice.bad"), HasSubstr("has changed since you opened it"));
  EXPECT_EQ(As("bob", "cat walk/in/page.html"), "others\n");
  // After the refusal the form comes back without its digest, so the same button now writes over
  // the other's text.
  browser.Press("form.sheet button.main");
  EXPECT_EQ(As("bob", "cat walk/in/page.html"), "\n<b>&amp;\nmore");
  EXPECT_EQ(browser.Text(".subject"), "/walk/in");
  browser.Press("a.back");
  EXPECT_EQ(browser.Text(".subject"), "/walk");
  browser.Press("a.back");
  // The walk has reached the top, where the list takes its back button away.
  EXPECT_FALSE(browser.Has("a.back"));
}

}  // namespace
