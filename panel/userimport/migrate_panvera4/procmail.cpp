#include "procmail.h"

#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <libaxo/axotoken.h>

#include <sstream>
#include <stdexcept>
#include <utility>
#include <vector>

namespace migrate4 {
namespace {

using axo_file::safe::Folder;

axo_log::Module logger("userimport", "panvera");

constexpr char Mark[] = "#Panvera generated rule: ";  // begins each script of ours
constexpr char Extensions[] =
    R"(require ["fileinto","reject","vacation","regex","envelope","relational","body","copy","mailbox"];)";
/// A test of headers has to name them.
constexpr char UsualHeaders[] = R"(["From","To","Cc","Subject","Sender","Reply-To","List-Id","X-Spam-Flag"])";

struct Recipe {
  std::string rule, options, action;
  std::vector<std::string> conditions;
};

/// Thrown for what has no counterpart: the recipe is left out.
struct Unknown : std::runtime_error {
  using std::runtime_error::runtime_error;
};

std::string Quoted(const std::string& text) {
  return "\"" + str::badchars::Escape(text, "\"\\", '\\') + "\"";
}

/// Conditions are regular expressions, in which the old panel escaped what has a meaning there.
std::string Plain(std::string text) {
  if (text.starts_with(".*")) text.erase(0, 2);
  std::string plain;
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] == '\\' && at + 1 < text.size() && !test::isAlphaDigit(text[at + 1])) ++at;
    plain += text[at];
  }
  return plain;
}

bool Cut(std::string& text, const std::string& prefix) {
  if (!text.starts_with(prefix)) return false;
  text.erase(0, prefix.size());
  return true;
}

std::string Contains(const std::string& where, const std::string& text) {
  return where + " [" + Quoted(Plain(text)) + "]";
}

std::string HeaderTest(std::string condition) {
  static const std::pair<const char*, const char*> variables[] = {{"($TVO_address)", R"(["From","To"])"},
                                                                  {"($TVO_from)", R"(["From"])"},
                                                                  {"($TVO_to)", R"(["To","CC","BCC"])"},
                                                                  {"($TVO_subject)", R"(["Subject"])"}};
  if (!condition.starts_with("($TVO_")) throw Unknown("unknown condition '" + condition + "'");
  for (const auto& [variable, headers] : variables)
    if (Cut(condition, variable)) return Contains(std::string("header :contains ") + headers + " ", condition);
  throw Unknown("unknown condition variable '" + condition + "'");
}

std::string SizeTest(const std::string& comparison, const std::string& bytes) {
  return "size :" + comparison + " " + str::Str(static_cast<int>(str::Int(bytes)) / 1024) + "K";
}

std::string Test(std::string condition) {
  if (condition.empty()) throw Unknown("condition is empty");
  const std::string negation = Cut(condition, "! ") ? "not " : "";
  const std::string anyHeader = std::string("header :contains ") + UsualHeaders + " ", body = "body :text :contains";
  if (Cut(condition, "$ ")) return negation + HeaderTest(condition);
  if (Cut(condition, "H ?? ")) return negation + Contains(anyHeader, condition);
  if (Cut(condition, "B ?? ")) return negation + Contains(body, condition);
  if (Cut(condition, "HB ?? "))
    return negation + "anyof (" + Contains(anyHeader, condition) + ", " + Contains(body, condition) + ")";
  if (Cut(condition, "> ")) return negation + SizeTest("over", condition);
  if (Cut(condition, "< ")) return negation + SizeTest("under", condition);
  throw Unknown("cannot parse condition '" + condition + "'");
}

/// A folder of the mailbox, by its name on the disk: ".Work.2020/". Sieve wants the name that people see.
std::string MailboxName(std::string folder) {
  folder = str::CGetWord(folder, '"');
  while (folder.ends_with('/')) folder.pop_back();
  Cut(folder, ".");
  if (folder.empty() || folder == "cur" || folder == "new") return "INBOX";
  try {
    return str::Conv("UTF-7-IMAP", "UTF-8").Convert(folder);
  } catch (const axo_err::Error&) {
    return folder;
  }
}

std::string Command(const Recipe& recipe) {
  const std::string& action = recipe.action;
  const bool copies = recipe.options.find('c') != std::string::npos;  // and the letter goes on to the next rule
  const std::string copy = copies ? ":copy " : "", end = copies ? "" : ";\n\tstop";
  static const std::string Dir = "$MAILDIR/";
  if (action == "/dev/null") return copies ? "" : "discard" + end;
  if (action.starts_with('|')) throw Unknown("redirect to command unsupported");
  if (const size_t at = action.find(Dir); at != std::string::npos)
    return "fileinto " + copy + ":create " + Quoted(MailboxName(action.substr(at + Dir.size()))) + end;
  if (action.starts_with("! ")) {
    std::string commands;
    for (const auto& address : str::Listed(action.substr(2)))
      str::inpl::Append(commands, "redirect " + copy + Quoted(address), ";\n\t");
    if (!commands.empty()) return commands + end;
  }
  throw Unknown("unknown procmail action '" + action + "'");
}

std::string Script(const Recipe& recipe, const std::string& name) {
  std::string command, tests;
  try {
    command = Command(recipe);
  } catch (const Unknown& error) {
    throw Unknown(std::string("failed to convert rule: ") + error.what());
  }
  try {
    for (const auto& condition : recipe.conditions) str::inpl::Append(tests, Test(condition), ",\n\t");
  } catch (const Unknown& error) {
    throw Unknown(std::string("condition error: ") + error.what());
  }
  if (command.empty()) return Mark + name + "\n";
  if (!tests.empty())
    command = "if allof (\t" + tests + "\n) {\t" + command + ";\n}";
  else
    command = str::Replace(command, "\t", "") + ";";
  return Mark + name + "\n" + Extensions + "\n" + command + "\n";
}

void Write(const Folder& scripts, const std::string& file, const std::string& text) {
  axo_file::Attrs attrs = scripts.Info().GetAttrs();
  if (!scripts.Info(file).IsMissed() && !scripts.GetFile(file).Read().starts_with(Mark)) {
    AXO_LOG(logger, WARNING, "sieve filter file '%s' already exists, skipping",
            axo_file::ConcatPath(scripts.name(), file).c_str());
    return;
  }
  attrs.set_mode(0600);
  const auto script = scripts.MkTmpFile(file, attrs);
  script.Write(text);
  script.Move(scripts, file);
}

/// Reads the file recipe by recipe.
class Reader {
 public:
  explicit Reader(std::istream& text) : tokens_(Rules(), text) {}

  /// False at the end of the file. Throws Unknown for what is no recipe, axo_token::EEof inside of one.
  bool Next(Recipe& recipe) {
    do {
      if (tokens_.Eof(false)) return false;
      tokens_.GetToken(false);
      if (tokens_.Eof(false)) return false;
    } while (tokens_.token() == "\n");
    AXO_DEBUG(logger, "token '%s'", tokens_.token().c_str());
    if (tokens_.token() != "#") throw Unknown("bad header '" + tokens_.token() + "'");
    recipe.rule = Line();
    AXO_DEBUG(logger, "rule '%s'", recipe.rule.c_str());
    tokens_.GetToken(false);
    if (tokens_.token() != ":0") throw Unknown("bad options '" + tokens_.token() + "'");
    recipe.options = Line();
    AXO_DEBUG(logger, "rule options '%s'", recipe.options.c_str());
    recipe.conditions.clear();
    for (tokens_.GetToken(false); tokens_.token() == "*"; tokens_.GetToken(false)) {
      recipe.conditions.push_back(Line());
      AXO_DEBUG(logger, "got condition '%s'", recipe.conditions.back().c_str());
    }
    recipe.action = tokens_.token() + tokens_.delimiter();
    recipe.action += Line();
    AXO_DEBUG(logger, "rule action '%s'", recipe.action.c_str());
    return true;
  }

 private:
  static std::shared_ptr<axo_token::Params> Rules() {
    auto rules = std::make_shared<axo_token::Params>();
    rules->Add(new axo_token::CharToken("\t ", axo_token::Token::ttDelimiter));
    rules->Add(new axo_token::CharToken("\n#", axo_token::Token::ttText));
    return rules;
  }

  std::string Line() {
    tokens_.GetUntilToken("\n", false, true);
    return tokens_.token();
  }

  axo_token::Tokenizer tokens_;
};

}  // namespace

bool ConvertProcmailToSieve(const Folder& mail, StringMap& rules) {
  const std::string path = axo_file::ConcatPath(mail.name(), ".procmailrc");
  const auto info = mail.Info(".procmailrc");
  if (info.IsMissed()) {
    AXO_DEBUG(logger, "'%s' does not exists, procmail convert aborting", path.c_str());
    return false;
  }
  AXO_LOG(logger, INFO, "converting '%s'", path.c_str());
  std::istringstream text;
  try {
    text.str(mail.GetFile(".procmailrc").Read());
  } catch (const axo_file::Fail&) {
    AXO_LOG(logger, WARNING, "Failed to read '%s'", path.c_str());
    return false;
  }
  Folder scripts = mail.GetFolder(".sieve");
  if (!scripts) scripts = mail.MkFolder(".sieve", axo_file::Attrs(0700, info.Owner(), info.Group()));

  StringSet used;
  Reader reader(text);
  for (Recipe recipe;;) {
    try {
      if (!reader.Next(recipe)) return true;
    } catch (const Unknown& error) {
      AXO_LOG(logger, WARNING, "%s", error.what());
      return false;
    } catch (const axo_token::EEof&) {
      AXO_LOG(logger, WARNING, "'%s' ends inside a rule", path.c_str());
      return false;
    }
    const std::string name = GetRuleName(recipe.rule, used);
    try {
      const std::string script = Script(recipe, name);
      AXO_DEBUG(logger, "new sieve rule '%s'", script.c_str());
      Write(scripts, name + ".sieve", script);
      rules[recipe.rule] = name;
    } catch (const Unknown& error) {
      AXO_LOG(logger, WARNING, "%s", error.what());
    }
  }
}

std::string GetRuleName(const std::string& rule, StringSet& used) {
  std::string base = rule;
  std::erase_if(base, [](char c) { return !test::isAlphaDigit(c); });
  if (base.empty()) base = "rule";  // a script without a name can't be included
  std::string name = base;
  while (!used.insert(name).second) name = base + str::hex::Encode(str::Random(2));
  return name;
}

}  // namespace migrate4
