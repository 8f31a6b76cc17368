#pragma once
#include <list>
#include <map>
#include <ostream>
#include <set>
#include <string>
#include <vector>

/// The command line of the backups' runners: "-mX", "-m X", "--manager=X" and "--manager X" all say the same. A mistake
/// ends the process with status 2, "--help" and "--version" with 0.
namespace optparse {

class Option;
class OptionParser;

/// What a command line said, or a default; an unknown name reads as an empty text.
class Values {
 public:
  const std::string& operator[](const std::string& dest) const;
  std::string& operator[](const std::string& dest) { return values_[dest]; }
  bool is_set(const std::string& dest) const { return values_.contains(dest); }
  /// Whether the command line itself said it.
  bool is_set_by_user(const std::string& dest) const { return by_user_.contains(dest); }
  void is_set_by_user(const std::string& dest, bool yes);
  /// All values of an option that may be repeated.
  std::list<std::string>& all(const std::string& dest) { return appended_[dest]; }
  const std::list<std::string>& all(const std::string& dest) const;

 private:
  std::map<std::string, std::string> values_;
  std::map<std::string, std::list<std::string>> appended_;
  std::set<std::string> by_user_;
};

class Callback {
 public:
  virtual ~Callback() = default;
  virtual void operator()(const Option& option, const std::string& name, const std::string& value,
                          const OptionParser& parser) = 0;
};

/// One option. Setters return it, so that a declaration is one chain.
class Option {
 public:
  virtual ~Option() = default;

  /// "store", "store_const", "store_true", "store_false", "append", "append_const", "count", "help", "version" or
  /// "callback".
  Option& action(const std::string& action);
  /// "int", "long", "float", "double", "choice" and "complex" are checked.
  Option& type(const std::string& type) { return Set(type_, type); }
  Option& dest(const std::string& dest) { return Set(dest_, dest); }
  Option& set_default(const std::string& value) { return Set(default_, value); }
  Option& set_const(const std::string& value) { return Set(const_, value); }
  Option& help(const std::string& help) { return Set(help_, help); }
  Option& metavar(const std::string& name) { return Set(metavar_, name); }
  Option& choices(const std::list<std::string>& choices);
  /// Stays the caller's.
  Option& callback(Callback& callback);

  const std::string& dest() const { return dest_; }
  const std::string& get_default() const { return default_; }

  /// What is wrong with a value, or nothing.
  std::string check_type(const std::string& option, const std::string& value) const;
  std::string format_option_help(unsigned indent = 2) const;
  std::string format_help(unsigned indent = 2) const;

 private:
  friend class OptionParser;
  Option& Set(std::string& field, const std::string& value);

  std::set<std::string> short_, long_;
  std::string action_ = "store", type_ = "string", dest_, default_, const_, help_, metavar_;
  std::size_t nargs_ = 1;
  std::list<std::string> choices_;
  Callback* callback_ = nullptr;
};

class OptionGroup;

class OptionParser {
 public:
  virtual ~OptionParser() = default;

  OptionParser& set_usage(const std::string& usage);
  OptionParser& version(const std::string& text) { return Set(version_, text); }
  OptionParser& description(const std::string& text) { return Set(description_, text); }
  OptionParser& epilog(const std::string& text) { return Set(epilog_, text); }
  OptionParser& prog(const std::string& name) { return Set(prog_, name); }
  OptionParser& add_help_option(bool yes) { return Set(add_help_, yes); }
  OptionParser& add_version_option(bool yes) { return Set(add_version_, yes); }
  /// Whether options may follow other arguments.
  OptionParser& interspersed_args(bool yes) { return Set(interspersed_, yes); }
  /// Counts before the option's own default.
  OptionParser& set_defaults(const std::string& dest, const std::string& value);

  /// The reference lives as long as the parser. The first long name tells where the value is kept: "--list-key" in
  /// "list_key".
  Option& add_option(const std::string& name) { return add_option(std::vector<std::string>{name}); }
  Option& add_option(const std::string& a, const std::string& b) { return add_option(std::vector{a, b}); }
  Option& add_option(const std::string& a, const std::string& b, const std::string& c) {
    return add_option(std::vector{a, b, c});
  }
  Option& add_option(const std::vector<std::string>& names);
  /// Its options are this parser's too. It has to live as long.
  OptionParser& add_option_group(const OptionGroup& group);

  Values& parse_args(int argc, const char* const* argv);
  Values& parse_args(const std::vector<std::string>& arguments);
  /// The arguments that are no options.
  const std::list<std::string>& args() const { return leftover_; }

  std::string format_help() const;
  std::string format_option_help(unsigned indent = 2) const;
  void print_help() const;
  std::string get_usage() const;
  std::string format_usage(const std::string& text) const;
  void print_usage(std::ostream& out) const;
  void print_usage() const;
  std::string get_version() const;
  void print_version(std::ostream& out) const;
  void print_version() const;

  [[noreturn]] void error(const std::string& message) const;
  [[noreturn]] void exit() const;

 private:
  template <class T>
  OptionParser& Set(T& field, const T& value) {
    field = value;
    return *this;
  }
  const Option& lookup_short_opt(const std::string& name) const;
  const Option& lookup_long_opt(const std::string& name) const;
  void handle_short_opt(const std::string& name, const std::string& argument);
  void handle_long_opt(const std::string& text);
  void process_opt(const Option& option, const std::string& name, const std::string& value);
  std::string TakeNext();

  std::string usage_ = "%prog [options]", version_, description_, prog_, epilog_;
  bool add_help_ = true, add_version_ = true, interspersed_ = true;
  Values values_;
  std::list<Option> options_;
  std::map<std::string, const Option*> short_, long_;
  std::map<std::string, std::string> defaults_;
  std::list<const OptionGroup*> groups_;
  std::list<std::string> remaining_, leftover_;
};

/// Options under a title of their own in the help.
class OptionGroup : public OptionParser {
 public:
  explicit OptionGroup(const std::string& title, const std::string& description = "")
      : title_(title), text_(description) {}
  const std::string& title() const { return title_; }
  const std::string& group_description() const { return text_; }

 private:
  std::string title_, text_;
};

/// Puts a text between two others.
class str_wrap {
 public:
  explicit str_wrap(const std::string& both) : str_wrap(both, both) {}
  str_wrap(const std::string& left, const std::string& right) : left_(left), right_(right) {}
  std::string operator()(const std::string& text) const { return left_ + text + right_; }

 private:
  std::string left_, right_;
};

std::string str_replace(const std::string& text, const std::string& from, const std::string& to);
template <class Iterator>
std::string str_join_trans(const std::string& separator, Iterator begin, Iterator end, const str_wrap& wrap) {
  std::string all;
  for (Iterator at = begin; at != end; ++at) all += (at == begin ? "" : separator) + wrap(*at);
  return all;
}
template <class Iterator>
std::string str_join(const std::string& separator, Iterator begin, Iterator end) {
  return str_join_trans(separator, begin, end, str_wrap(""));
}
/// The number in a text plus one; an empty text is 0.
std::string str_inc(const std::string& text);
/// The terminal's width.
unsigned cols();
/// Wraps words. Each line begins with that many blanks, the first one only if wanted.
std::string str_format(const std::string& text, std::size_t indent, std::size_t width, bool indent_first = true);

}  // namespace optparse
