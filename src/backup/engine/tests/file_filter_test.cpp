/*
 * Lays out a small tree in the work folder, runs DoFilter over it with different rules and
 * compares the paths that come out, in their order. Names receives them: it writes down the part
 * below the work folder and answers whether the walk may go deeper. Two more tests look at the
 * tree that rules are kept in, and at what the walk can't read as usual.
 */
#include "engine.h"

#include <backup/engine/file_filter.h>
#include <libaxo/axostr.h>

using namespace backup_engine;
using testkit::WorkDir;
using testkit::WriteFile;

namespace {

class Names : public filter::FileProcessor {
 public:
  bool operator()(const std::string& path, const axo_file::Info&) const override {
    const std::string name = path.substr(WorkDir().size());
    str::inpl::Append(list, name, " ");
    // False keeps the walk out of a folder that is already listed: /h/v/closed is found, its x is
    // not.
    return !name.ends_with("/closed");
  }
  mutable std::string list;
};

using FileFilter = Engine;

TEST_F(FileFilter, FindsWhatTheRulesLetThrough) {
  for (const char* file : {"h/u/a.log", "h/u/b.conf", "h/v/closed/x", "h/v.log/y", "h/v/z", "e/x.conf"})
    WriteFile(file, "");
  // The link leads to the root, and is listed without being followed.
  std::filesystem::create_symlink("/", "h/u/link");
  const struct {
    const char *rules, *found;
  } cases[] = {
      {"+/h", "/h /h/u /h/u/a.log /h/u/b.conf /h/u/link /h/v /h/v/closed /h/v/z /h/v.log /h/v.log/y"},
      {"+/h -/h/u -/h/v.log", "/h /h/v /h/v/closed /h/v/z"},
      {"+/h -/h/u +/h/u/b.conf", "/h /h/v /h/v/closed /h/v/z /h/v.log /h/v.log/y /h/u/b.conf"},
      {"+/h -*.log -v", "/h /h/u /h/u/b.conf /h/u/link"},
      {"+/h +/h/u -/h/u/link -/h/v +/h/v/closed/x -/h/v.log", "/h /h/u /h/u/a.log /h/u/b.conf /h/v/closed/x"},
      {"+/h/* -/h/v -/h/v.log", "/h/u /h/u/a.log /h/u/b.conf /h/u/link"},
      {"-/e +*.conf", "/e /e/x.conf /h/u /h/u/b.conf"},
      {"+u/b.conf", "/h/u /h/u/b.conf"},
      {"+/h/v/../../e +/h/.?/e", ""},
      {"", ""},
  };
  for (const auto& c : cases) {
    std::list<filter::Filter> rules;
    // "+/h" becomes the work folder with /h behind it, included; "-*.log" stays *.log, excluded.
    for (const auto& rule : str::Split<StringList>(c.rules, " "))
      rules.push_back({(rule[1] == '/' ? WorkDir() : "") + rule.substr(1), rule[0] == '+'});
    Names names;
    filter::DoFilter(WorkDir() + "/", rules, names);
    EXPECT_EQ(names.list, c.found) << c.rules;
  }
}

TEST_F(FileFilter, KeepsFoldersAboveWhatTheyHold) {
  filter::Node tree;
  // /home comes last and must still end up above /home/u and /home/v.
  for (const char* path : {"/home/u", "/home/v", "/var", "/home"}) tree.Insert({path, true});
  std::string nodes;
  tree.Walk([&nodes](const filter::Filter& rule, int level) { nodes += std::string(level, '>') + rule.path + " "; });
  EXPECT_EQ(nodes, "/home >/home/u >/home/v /var ");
}

TEST_F(FileFilter, PassesOverWhatNoPathReaches) {
  const std::string name(200, 'd');
  // 25 names of 200 signs with their slashes make 5025, more than the 4096 Linux takes in one
  // path; hence the steps by cd.
  testkit::Shell("mkdir h && cd h && for i in $(seq 25); do mkdir " + name + " && cd -P " + name + "; done");
  WriteFile("h/z", "");
  testkit::Shell("mkfifo h/y");
  Names names;
  StringList passed;
  filter::DoFilter("", {{WorkDir() + "/h", true}}, names,
                   [&passed](const std::string& path, const std::string&) { passed.push_back(path); });
  EXPECT_TRUE(names.list.ends_with(" /h/z"));
  EXPECT_EQ(passed.size(), 2u);
  EXPECT_EQ(passed.back(), WorkDir() + "/h/y");
}

}  // namespace
