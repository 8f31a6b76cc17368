#include <backup/runner/optparse.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <complex>
#include <cstdlib>
#include <iostream>
#include <sstream>

namespace optparse {

namespace {

const char Hidden[] = "SUPPRESSHELP", NoUsage[] = "SUPPRESSUSAGE", NeedsValue[] = "option requires an argument";

template <class T>
bool Reads(const std::string& text) {
  std::istringstream in(text);
  T value;
  return bool(in >> value);
}

}  // namespace

const std::string& Values::operator[](const std::string& dest) const {
  static const std::string none;
  const auto value = values_.find(dest);
  return value == values_.end() ? none : value->second;
}

void Values::is_set_by_user(const std::string& dest, bool yes) {
  if (yes) {
    by_user_.insert(dest);
  } else {
    by_user_.erase(dest);
  }
}

const std::list<std::string>& Values::all(const std::string& dest) const {
  static const std::list<std::string> none;
  const auto values = appended_.find(dest);
  return values == appended_.end() ? none : values->second;
}

Option& Option::Set(std::string& field, const std::string& value) {
  field = value;
  return *this;
}

Option& Option::action(const std::string& action) {
  static const std::set<std::string> alone{"store_const", "store_true", "store_false", "append_const",
                                           "count",       "help",       "version"};
  if (alone.contains(action)) nargs_ = 0;
  return Set(action_, action);
}

Option& Option::choices(const std::list<std::string>& choices) {
  choices_ = choices;
  return *this;
}

Option& Option::callback(Callback& callback) {
  callback_ = &callback;
  return *this;
}

std::string Option::check_type(const std::string& option, const std::string& value) const {
  std::string reason, more;
  if (type_ == "int" || type_ == "long") {
    if (!Reads<long long>(value)) reason = "invalid integer value";
  } else if (type_ == "float" || type_ == "double") {
    if (!Reads<double>(value)) reason = "invalid floating-point value";
  } else if (type_ == "complex") {
    if (!Reads<std::complex<double>>(value)) reason = "invalid complex value";
  } else if (type_ == "choice" && std::find(choices_.begin(), choices_.end(), value) == choices_.end()) {
    reason = "invalid choice";
    more = " (choose from " + str_join_trans(", ", choices_.begin(), choices_.end(), str_wrap("'")) + ")";
  }
  return reason.empty() ? reason : "option " + option + ": " + reason + ": '" + value + "'" + more;
}

std::string Option::format_option_help(unsigned indent) const {
  std::string name;
  if (nargs_ == 1) name = metavar_.empty() ? str::Upper(type_) : metavar_;
  std::string text = str_join_trans(", ", short_.begin(), short_.end(), str_wrap("-", name.empty() ? "" : " " + name));
  if (!short_.empty() && !long_.empty()) text += ", ";
  text += str_join_trans(", ", long_.begin(), long_.end(), str_wrap("--", name.empty() ? "" : "=" + name));
  return std::string(indent, ' ') + text;
}

std::string Option::format_help(unsigned indent) const {
  const std::size_t width = cols(), column = std::min<std::size_t>(width * 3 / 10, 36);
  std::string text = format_option_help(indent);
  const bool own_line = text.size() + 1 >= column;
  text += own_line || help_.empty() ? "\n" : std::string(column - text.size(), ' ');
  if (help_.empty()) return text;
  const std::string help = default_.empty() ? help_ : str_replace(help_, "%default", default_);
  return text + str_format(help, column, width, own_line);
}

OptionParser& OptionParser::set_usage(const std::string& usage) {
  const std::string prefix = "usage: ";
  return Set(usage_, str::Lower(usage).starts_with(prefix) ? usage.substr(prefix.size()) : usage);
}

OptionParser& OptionParser::set_defaults(const std::string& dest, const std::string& value) {
  defaults_[dest] = value;
  return *this;
}

Option& OptionParser::add_option(const std::vector<std::string>& names) {
  Option& option = options_.emplace_back();
  std::string letter;
  for (const auto& name : names) {
    if (name.starts_with("--")) {
      const std::string word = name.substr(2);
      option.long_.insert(word);
      long_[word] = &option;
      if (option.dest_.empty()) option.dest_ = str_replace(word, "-", "_");
    } else {
      const std::string word = name.size() > 1 ? name.substr(1, 1) : "";
      option.short_.insert(word);
      short_[word] = &option;
      if (letter.empty()) letter = word;
    }
  }
  if (option.dest_.empty()) option.dest_ = letter;
  return option;
}

OptionParser& OptionParser::add_option_group(const OptionGroup& group) {
  const OptionParser& its = group;
  for (const Option& option : its.options_) {
    for (const auto& name : option.short_) short_[name] = &option;
    for (const auto& name : option.long_) long_[name] = &option;
  }
  groups_.push_back(&group);
  return *this;
}

Values& OptionParser::parse_args(int argc, const char* const* argv) {
  if (prog_.empty() && argc > 0) {
    prog_ = argv[0];
    while (prog_.size() > 1 && prog_.ends_with('/')) prog_.pop_back();
    if (prog_ != "/") prog_ = axo_file::Name(prog_);
  }
  return parse_args(std::vector<std::string>(argv + std::min(argc, 1), argv + argc));
}

Values& OptionParser::parse_args(const std::vector<std::string>& arguments) {
  remaining_.assign(arguments.begin(), arguments.end());
  const auto to_front = [this] { options_.splice(options_.begin(), options_, std::prev(options_.end())); };
  if (add_version_ && !version_.empty()) {
    add_option("--version").action("version").help("show program's version number and exit");
    to_front();
  }
  if (add_help_) {
    add_option("-h", "--help").action("help").help("show this help message and exit");
    to_front();
  }
  while (!remaining_.empty()) {
    const std::string argument = remaining_.front();
    if (argument == "--") {
      remaining_.pop_front();
      break;
    }
    if (argument.starts_with("--")) {
      handle_long_opt(argument.substr(2));
    } else if (argument.starts_with('-') && argument.size() > 1) {
      handle_short_opt(argument.substr(1, 1), argument);
    } else {
      leftover_.push_back(TakeNext());
      if (!interspersed_) break;
    }
  }
  leftover_.splice(leftover_.end(), remaining_);
  for (const auto& [dest, value] : defaults_)
    if (!values_.is_set(dest)) values_[dest] = value;
  for (const Option& option : options_)
    if (!option.default_.empty() && !values_.is_set(option.dest_)) values_[option.dest_] = option.default_;
  return values_;
}

std::string OptionParser::TakeNext() {
  const std::string next = remaining_.front();
  remaining_.pop_front();
  return next;
}

const Option& OptionParser::lookup_short_opt(const std::string& name) const {
  const auto option = short_.find(name);
  if (option == short_.end()) error("no such option: -" + name);
  return *option->second;
}

const Option& OptionParser::lookup_long_opt(const std::string& name) const {
  const auto option = long_.find(name);
  if (option == long_.end()) error("no such option: --" + name);
  return *option->second;
}

void OptionParser::handle_short_opt(const std::string& name, const std::string& argument) {
  remaining_.pop_front();
  const Option& option = lookup_short_opt(name);
  std::string value;
  if (option.nargs_ == 1) {
    value = argument.substr(2);
    if (value.empty()) {
      if (remaining_.empty()) error("-" + name + " " + NeedsValue);
      value = TakeNext();
    }
  } else if (argument.size() > 2) {
    remaining_.push_front("-" + argument.substr(2));
  }
  process_opt(option, "-" + name, value);
}

void OptionParser::handle_long_opt(const std::string& text) {
  remaining_.pop_front();
  const std::size_t sign = text.find('=');
  const std::string name = text.substr(0, sign);
  std::string value = sign == std::string::npos ? "" : text.substr(sign + 1);
  const Option& option = lookup_long_opt(name);
  if (option.nargs_ == 1) {
    if (sign == std::string::npos && !remaining_.empty()) value = TakeNext();
    if (value.empty()) error("--" + name + " " + NeedsValue);
  }
  process_opt(option, "--" + name, value);
}

void OptionParser::process_opt(const Option& option, const std::string& name, const std::string& value) {
  const std::string& action = option.action_;
  const auto store = [&](const std::string& text) {
    values_[option.dest_] = text;
    values_.is_set_by_user(option.dest_, true);
  };
  if (action == "store" || action == "append") {
    if (const std::string fault = option.check_type(name, value); !fault.empty()) error(fault);
    store(value);
    if (action == "append") values_.all(option.dest_).push_back(value);
  } else if (action == "store_const" || action == "append_const") {
    store(option.const_);
    if (action == "append_const") values_.all(option.dest_).push_back(option.const_);
  } else if (action == "store_true") {
    store("1");
  } else if (action == "store_false") {
    store("0");
  } else if (action == "count") {
    store(str_inc(values_[option.dest_]));
  } else if (action == "help") {
    print_help();
    std::exit(0);
  } else if (action == "version") {
    print_version();
    std::exit(0);
  } else if (action == "callback" && option.callback_) {
    (*option.callback_)(option, name, value, *this);
  }
}

std::string OptionParser::format_option_help(unsigned indent) const {
  std::string text;
  for (const Option& option : options_)
    if (option.help_ != Hidden) text += option.format_help(indent);
  return text;
}

std::string OptionParser::format_help() const {
  std::string text;
  if (usage_ != NoUsage) text += get_usage() + "\n";
  if (!description_.empty()) text += str_format(description_, 0, cols()) + "\n";
  text += "Options:\n" + format_option_help(2);
  for (const OptionGroup* group : groups_) {
    text += "\n  " + group->title() + ":\n";
    if (!group->group_description().empty()) text += str_format(group->group_description(), 4, cols());
    text += group->format_option_help(4);
  }
  if (!epilog_.empty()) text += "\n" + str_format(epilog_, 0, cols());
  return text;
}

void OptionParser::print_help() const {
  std::cout << format_help();
}

std::string OptionParser::get_usage() const {
  return usage_ == NoUsage ? "" : format_usage(str_replace(usage_, "%prog", prog_));
}

std::string OptionParser::format_usage(const std::string& text) const {
  return "Usage: " + text + "\n";
}

void OptionParser::print_usage(std::ostream& out) const {
  if (const std::string usage = get_usage(); !usage.empty()) out << usage << '\n';
}

void OptionParser::print_usage() const {
  print_usage(std::cout);
}

std::string OptionParser::get_version() const {
  return str_replace(version_, "%prog", prog_);
}

void OptionParser::print_version(std::ostream& out) const {
  out << get_version() << '\n';
}

void OptionParser::print_version() const {
  print_version(std::cout);
}

void OptionParser::error(const std::string& message) const {
  print_usage(std::cerr);
  std::cerr << prog_ << ": error: " << message << '\n';
  exit();
}

void OptionParser::exit() const {
  std::exit(2);
}

std::string str_replace(const std::string& text, const std::string& from, const std::string& to) {
  return from.empty() ? text : str::Replace(text, from, to);
}

std::string str_inc(const std::string& text) {
  return std::to_string(std::strtoll(text.c_str(), nullptr, 10) + 1);
}

unsigned cols() {
  const char* width = std::getenv("COLUMNS");
  return width ? unsigned(std::strtoul(width, nullptr, 10)) : 80;
}

std::string str_format(const std::string& text, std::size_t indent, std::size_t width, bool indent_first) {
  std::string out;
  std::size_t begin = 0, blank = std::string::npos;  // of the line, and the last one in it
  const auto end_line = [&](std::size_t end) {
    out += std::string(begin || indent_first ? indent : 0, ' ') + text.substr(begin, end - begin) + "\n";
    begin = end + 1;
    blank = std::string::npos;
  };
  for (std::size_t at = 0; (at = text.find_first_of(" \n\t", at)) != std::string::npos; ++at) {
    if (text[at] != '\n' && at - begin + indent > width) {
      // A word that is too long for any line stands alone.
      const bool alone = blank == std::string::npos;
      end_line(alone ? at : blank);
      if (alone) continue;
    }
    if (text[at] == '\n') {
      end_line(at);
    } else {
      blank = at;
    }
  }
  end_line(text.size());
  return out;
}

}  // namespace optparse
