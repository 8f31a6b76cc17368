/*
 * Tests the access to environment variables and the recognition of the operating system. The
 * second part needs machines with other system files, so Detect writes these below a folder, and a
 * forked child mounts them over /etc and /proc in a mount namespace of its own. The child leaves
 * its findings in a file, because its memory isn't shared with the test.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axoenv.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

using testkit::WriteFile;

namespace {

TEST(Env, SetsReadsAndDropsVariables) {
  axo_env::SetEnv("COLOUR", "red");
  axo_env::SetEnv("COLOUR", "a=b");
  EXPECT_EQ(axo_env::GetEnv("COLOUR"), "a=b");
  StringMap envs = {{"PATH", "mine"}};
  // Entries that the map already has win over the environment, so PATH keeps "mine".
  axo_env::GetAllEnvs(envs);
  EXPECT_EQ(envs["COLOUR"], "a=b");
  EXPECT_EQ(envs["PATH"], "mine");
  axo_env::DropEnv("COLOUR");
  // Dropping a variable that is no longer there does no harm, and reading it gives an empty
  // string.
  axo_env::DropEnv("COLOUR");
  EXPECT_EQ(axo_env::GetEnv("COLOUR"), "");
  EXPECT_EQ(testkit::Caught([] { axo_env::SetEnv("a=b", ""); }), "sys setenv");
}

// What the library finds on a machine with these folders, in a process of its own: it looks only once.
std::string Detect(const StringMap& files) {
  for (const auto& [path, text] : files) WriteFile("machine/" + path, text);
  const pid_t child = fork();
  if (child == 0) {
    // Making the mounts private keeps the ones below from spreading to the real system. This needs
    // privileges, and without them the child leaves with 2 and Detect returns a text that matches
    // no expectation.
    bool mounted = unshare(CLONE_NEWNS) == 0 && mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
    for (const char* folder : {"/etc", "/proc"}) {
      const std::string own = testkit::WorkDir() + "/machine" + folder;
      // Only folders that the case brings are covered; the others stay those of the real machine.
      if (access(own.c_str(), F_OK) == 0) mounted = mounted && mount(own.c_str(), folder, "", MS_BIND, nullptr) == 0;
    }
    if (!mounted) _exit(2);
    // The working folder comes first, so a fake rpm there is found before a real one.
    axo_env::SetEnv("PATH", testkit::WorkDir() + ":" + axo_env::GetEnv("PATH"));
    char code[16];
    snprintf(code, sizeof code, "%x", axo_env::GetOsType());
    WriteFile("found", std::string(code) + "|" + axo_env::GetOs() + "|" + axo_env::GetRepoFile() + "|" +
                           (axo_env::IsOpenVZChild() ? "container" : "machine"));
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  // Files of one case must not be seen by the next.
  testkit::Shell("rm -r machine");
  return status == 0 ? testkit::ReadFile("found") : "no name space of our own";
}

TEST(Os, IsToldByItsReleaseFiles) {
  WriteFile("rpm", "#!/bin/sh\necho \"$*\" >asked; printf 7.9\n");
  testkit::Shell("chmod +x rpm");
  const std::string apt = "|/etc/apt/sources.list.d/veltrano.list|machine";
  const std::string yum = "|/etc/yum.repos.d/veltrano.repo|machine";
  // A Debian version is cut or filled to two parts, so 10.5.1 gives 10.5 and 10 gives 10.0. Ubuntu
  // is told by lsb-release and takes its version from the issue file. On Red Hat systems the
  // version comes from rpm, hence 7.9 whatever the file says. The folder yum.repos.d alone is
  // enough for the repository path, though the system stays unknown.
  const struct {
    StringMap files;
    std::string found;
  } cases[] = {
      {{{"etc/debian_version", "12.5\n"}, {"etc/lsb-release", "x"}}, "20201|Debian 12.5" + apt},
      {{{"etc/debian_version", "10.5.1\n"}}, "20201|Debian 10.5" + apt},
      {{{"etc/debian_version", "10\n"}}, "20201|Debian 10.0" + apt},
      {{{"etc/debian_version", "trixie/sid\n"}, {"etc/lsb-release", "ID=Ubuntu"}, {"etc/issue", "Ubuntu 24.04.1 LTS"}},
       "20202|Ubuntu 24.04.1" + apt},
      {{{"etc/redhat-release", "CentOS Linux release 7"}}, "20103|CentOS 7.9" + yum},
      {{{"etc/redhat-release", "Red Hat, not CloudLinux"}}, "20101|RedHat 7.9" + yum},
      {{{"etc/redhat-release", "Fedora release 40"}}, "20102|7.9" + yum},
      {{{"etc/gentoo-release", ""}}, "20001|Gentoo||machine"},
      {{{"etc/yum.repos.d/x", ""}}, "0|" + yum},
  };
  for (const auto& c : cases) EXPECT_EQ(Detect(c.files), c.found);
  EXPECT_EQ(testkit::ReadFile("asked"), "-q --qf %{version}.%{release} -f /etc/redhat-release\n");
}

TEST(Os, KnowsAContainerByItsCounters) {
  // The id in the first data line decides: 101 is a container, while 0, in the second check, is
  // the host itself. No etc files are given, so only the end of the result is known.
  EXPECT_THAT(Detect({{"proc/user_beancounters", "Version: 2.5\n  uid  resource\n  101:  kmemsize 1\n"}}),
              testing::EndsWith("|container"));
  EXPECT_THAT(Detect({{"proc/user_beancounters", "Version: 2.5\n  uid  resource\n    0:  kmemsize 1\n"}}),
              testing::EndsWith("|machine"));
}

}  // namespace
