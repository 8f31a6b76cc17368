/*
 * Describes a program's options as a tree and reads a command line against it. Args owns the root,
 * and setters fill in the options below it before Parse is called. Parse makes a new Result and a
 * Reader, which goes through the arguments from left to right, stores values and the chosen option
 * of each group, and then adds defaults and checks for required options. Args::Usage builds the
 * help from the same tree and throws it, so a missing or invalid value ends Parse where it is
 * found.
 */
#include <libaxo/axoargs.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>

namespace axo_args {
namespace {

axo_log::Module logger("libaxo", "core");

int TerminalWidth() {
  winsize size{};
  // The call fails when the output is a file or a pipe, and a terminal may report 0 columns; both
  // give 80.
  return ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col ? size.ws_col : 80;
}

// One line of the help: the option's column, then its text, broken into lines that align below each other.
std::string HelpLine(const std::string& option, std::string text, int option_width, int width) {
  // The subtraction is unsigned, so option_width must be no less than the option's length. Usage
  // passes the longest one.
  std::string line = option + std::string(option_width - option.size(), ' ');
  int room = width - option_width;
  for (text = str::Trim(text); !text.empty();) {
    const std::string word = str::GetWord(text);
    const int length = static_cast<int>(word.size()) + 1;
    // With a width of 80 and a column of 20 the first line has room for 60 characters, later ones
    // for 54. A word that is too long for any line still gets one of its own, so the loop ends on
    // a narrow terminal too.
    if (room < length) {
      line += "\n" + std::string(option_width + 6, ' ') + word;
      room = width - option_width - 6;
    } else {
      line += " " + word;
    }
    room -= length;
  }
  return line + "\n";
}

}  // namespace

std::string Result::Param(const std::string& name, int index) const {
  const auto param = params_.find(name);
  if (param == params_.end()) {
    const auto group = groups_.find(name);
    return group == groups_.end() ? "" : group->second;
  }
  const auto& values = param->second.values;
  // Without values the last index becomes -1 again, which the range check below turns into an
  // empty string.
  if (index == -1) index = static_cast<int>(values.size()) - 1;
  return index >= 0 && index < static_cast<int>(values.size()) ? values[index] : "";
}

std::string Result::operator[](const std::string& name) const {
  // An option that was given without taking a value is known here and yields an empty string.
  if (!params_.contains(name) && !groups_.contains(name)) axo_err::Fault("Try to get unknown value '" + name + "'");
  return Param(name);
}

bool Result::Has(const std::string& name) const {
  const auto param = params_.find(name);
  // Complete enters defaults into params_ as well, so being there isn't enough; only ReadValues
  // and SetParam mark an option as given.
  return param == params_.end() ? groups_.contains(name) : param->second.given;
}

int Result::ParamCount(const std::string& name) const {
  const auto param = params_.find(name);
  return param == params_.end() ? 0 : static_cast<int>(param->second.values.size());
}

void Result::SetParam(const std::string& name, const std::string& value) {
  params_[name] = {{value}, true};
}

Args::Arg::Arg(Arg* parent, const std::string& name, char letter, const std::string& help)
    : parent_(parent), name_(name), help_(help), letter_(letter) {}

Args::Arg& Args::Arg::AddOption(const std::string& name, char letter, const std::string& help) {
  // The new option becomes a child of this one's parent. The root has no parent, so this can't be
  // called on it.
  return Last().AddSuboption(name, letter, help);
}

Args::Arg& Args::Arg::AddSuboption(const std::string& name, char letter, const std::string& help) {
  // Each option is allocated by itself, so references held by a chain of setters and the
  // children's parent_ stay valid when the vector grows.
  children_.emplace_back(new Arg(this, name, letter, help));
  return *children_.back();
}

Args::Arg& Args::Arg::Last() {
  axo_err::Assert(parent_ != nullptr, "Try to get parent of top option");
  return *parent_;
}

Args::Arg& Args::Arg::SetParam() {
  value_count_ = 1;
  return *this;
}

Args::Arg& Args::Arg::SetDefault(const std::string& value) {
  // An empty default_ means that there is none, for Complete as well as for the help.
  axo_err::Assert(!value.empty(), "Empty default values not supported");
  default_ = value;
  return SetParam();
}

Args::Arg& Args::Arg::SetValidator(Validator validator) {
  validator_ = validator;
  return SetParam();
}

Args::Arg& Args::Arg::SetGroup(const std::string& group) {
  group_ = group;
  return *this;
}

Args::Arg& Args::Arg::SetRequired() {
  required_ = true;
  // The group has to be set before this: called first, it makes the option take a value, and
  // SetGroup doesn't undo that.
  return group_.empty() ? SetParam() : *this;
}

Args::Arg& Args::Arg::SetMultiple() {
  multiple_ = true;
  return *this;
}

Args::Arg& Args::Arg::SetSecret() {
  secret_ = true;
  return *this;
}

std::string Args::Arg::Usage(int indent) const {
  std::string text = std::string(2 * indent, ' ') + "--" + name_;
  if (value_count_ || multiple_) text += " <value>";
  if (multiple_) text += "...";
  // The tab separates the two columns; Args::Usage splits the line there.
  text += std::string("\t(-") + letter_ + ") ";
  if (required_ && group_.empty()) text += "*";
  text += help_;
  if (!default_.empty()) text += " (default: " + default_ + ")";
  for (const auto& child : children_) text += "\n" + child->Usage(indent + 1);
  return text;
}

// One reading of a command line.
class Args::Reader {
 public:
  Reader(const Args& args, Result& result, int argc, const char* const* argv)
      : args_(args), result_(result), argc_(argc), argv_(argv) {}

  // Defaults and required options have to wait until all arguments are read, since a later one may
  // still give the option.
  void Read() {
    while (next_ < argc_) {
      const std::string arg = argv_[next_++];
      if (arg == "--help") args_.Usage("");
      if (arg == "--") {
        // Everything behind "--" is taken as it stands, even if it begins with a dash.
        result_.args_.insert(result_.args_.end(), argv_ + next_, argv_ + argc_);
        break;
      }
      if (arg[0] != '-') {
        result_.args_.push_back(arg);
      } else if (arg[1] == '-') {
        ReadLong(arg);
      } else {
        // Letters may be joined, and each takes its value from the arguments that follow: if both
        // a and b need one, "-ab x y" gives x to a and y to b.
        for (char letter : arg.substr(1)) ReadLetter(letter);
      }
    }
    Complete(args_.root_);
  }

 private:
  void ReadLong(const std::string& arg) {
    const auto find = [&](const std::string& name) {
      return Find(args_.root_, [&](const Arg& option) { return option.name_ == name; });
    };
    // Somebody may have written a secret behind "=".
    const std::string name = str::CGetWord(arg.substr(2), '=');
    const Arg* meant = find(name);
    const std::string shown = meant && meant->secret_ && arg.size() > name.size() + 2 ? "--" + name + "=*" : arg;
    AXO_DEBUG(logger, "Lookup long param '%s'", shown.c_str());
    // The whole text behind the dashes must be an option's name. "--name=value" therefore counts
    // as unknown and ends up among the stray arguments; the part before "=" serves only to hide a
    // secret in the log.
    if (const Arg* option = find(arg.substr(2))) return ReadValues(*option);
    AXO_LOG(logger, WARNING, "Unknown param '%s'", shown.c_str());
    result_.args_.push_back(arg);
  }

  void ReadLetter(char letter) {
    AXO_DEBUG(logger, "Lookup short param '%c'", letter);
    // A blank marks an option without a short name, so a blank inside an argument must not match
    // it.
    const auto has_letter = [&](const Arg& option) { return letter != ' ' && option.letter_ == letter; };
    if (const Arg* option = Find(args_.root_, has_letter)) return ReadValues(*option);
    AXO_LOG(logger, WARNING, "Unknown param '-%c'", letter);
    result_.args_.push_back({'-', letter});
  }

  // Options below another one are known only once that one was given.
  template <class Match>
  const Arg* Find(const Arg& parent, const Match& match) const {
    // Searches depth first. A suboption must come after its parent on the command line, because
    // Has is asked at the time of reading; defaults, entered later, don't open the options below
    // them.
    for (const auto& option : parent.children_) {
      if (match(*option)) return option.get();
      if (!result_.Has(option->name_)) continue;
      if (const Arg* found = Find(*option, match)) return found;
    }
    return nullptr;
  }

  void ReadValues(const Arg& option) {
    const std::string& name = option.name_;
    if (!option.group_.empty()) {
      // emplace leaves an existing entry alone, so first is the option that claimed the group. The
      // same option may come again, another one of the group is refused.
      const std::string& first = result_.groups_.emplace(option.group_, name).first->second;
      if (first != name) {
        args_.Usage("Duplicate parameter group '" + option.group_ + "' value '" + name + "'. First value was '" +
                    first + "'");
      }
    }
    auto& param = result_.params_[name];
    param.given = true;
    // Without SetMultiple the last value wins.
    if (!option.multiple_ && !param.values.empty()) {
      AXO_LOG(logger, WARNING, "Rewrite value for param '%s'", name.c_str());
      param.values.clear();
    }
    if (!option.value_count_) return;

    if (next_ >= argc_) args_.Usage("Not anought parameter count for option '" + name + "'");
    // The next argument is the value whatever it looks like, "--help" and "--" included. It is a
    // copy because the validator may rewrite it, and the rewritten text is what gets stored.
    std::string value = argv_[next_++];
    const bool valid = !option.validator_ || option.validator_(value);
    const std::string shown = option.secret_ ? "*" : value;
    if (!valid) args_.Usage("Invalid value '" + shown + "' for option '" + name + "'");
    AXO_LOG(logger, EXTINFO, "Command line argument '%s' add value '%s'", name.c_str(), shown.c_str());
    param.values.push_back(value);
  }

  // Fills in defaults and looks for what is missing, below options that were given or have a default.
  void Complete(const Arg& parent) {
    for (const auto& option : parent.children_) {
      if (!result_.params_.contains(option->name_)) {
        if (option->default_.empty()) {
          // ReadValues records no empty group, so a required option outside a group always counts
          // as missing here. Options below one that is absent and has no default are not checked.
          if (option->required_ && !result_.groups_.contains(option->group_)) UsageMissing(parent, option->group_);
          continue;
        }
        // given stays false, so Has still tells a default from a value of the command line.
        result_.params_[option->name_].values = {option->default_};
      }
      Complete(*option);
    }
  }

  [[noreturn]] void UsageMissing(const Arg& parent, const std::string& group) const {
    std::string names;
    for (const auto& option : parent.children_) {
      if (option->required_ && option->group_ == group) str::inpl::Append(names, "--" + option->name_, ", ");
    }
    args_.Usage("Need to use one of parameters: " + names);
  }

  const Args& args_;
  Result& result_;
  const int argc_;
  const char* const* argv_;
  int next_ = 1;
};

Args::Args(const std::string& description) : description_(description), root_(nullptr, "", '\0', "") {}

Args::Arg& Args::AddOption(const std::string& name, char letter, const std::string& help) {
  return root_.AddSuboption(name, letter, help);
}

int Args::Parse(int argc, const char* const* argv) {
  // Set before reading, because Usage looks here for stray arguments while the Reader is at work.
  // Holders of an earlier result keep theirs.
  result_ = std::make_shared<Result>();
  Reader(*this, *result_, argc, argv).Read();
  return result_->ArgsCount();
}

void Args::Usage(const std::string& message) const {
  std::vector<std::pair<std::string, std::string>> lines;
  size_t option_width = 0;
  for (const auto& option : root_.children_) {
    std::string block = option->Usage(0), indent;
    while (!block.empty()) {
      std::string text = str::GetWord(block, '\n');
      // Trim removes the indentation made by Arg::Usage. Instead each line of a block after its
      // first gets two blanks, however deep the option lies.
      const std::string left = indent + str::Trim(str::GetWord(text, '\t'));
      option_width = std::max(option_width, left.size());
      lines.emplace_back(left, text);
      indent = "  ";
    }
  }
  const int width = TerminalWidth();
  std::string table;
  for (const auto& [left, text] : lines) table += HelpLine(left, text, static_cast<int>(option_width), width);
  // Blanks out the short name of options that have none. It must follow HelpLine, whose trimming
  // would remove the blanks and shift the text.
  str::inpl::Replace(table, "(- )", "    ");

  std::string wrong = message;
  // "stray --help" thus shows the help and names "stray" below it.
  if (wrong.empty() && result_ && result_->ArgsCount()) wrong = "Unknown parameter '" + result_->Args(0) + "'";
  const std::string help = str::Append(description_, table, "\n\n");
  throw UsageError(wrong.empty() ? help : help + "\n" + wrong);
}

}  // namespace axo_args
