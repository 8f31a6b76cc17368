#pragma once
#include <exception>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// Command lines of programs: a program describes its options, parses its arguments and asks for them by name.
namespace axo_args {

/// What a command line held.
class Result {
 public:
  /// Arguments that are no options, in order.
  const std::vector<std::string>& Args() const { return args_; }
  int ArgsCount() const { return static_cast<int>(args_.size()); }
  std::string Args(int index) const { return args_[index]; }

  /// A value of an option, the last one for index -1; for a group, the name of its option that was given. Empty when
  /// there is none.
  std::string Param(const std::string& name, int index = -1) const;
  /// The same, but an option that has neither a value nor a default is an AssertError.
  std::string operator[](const std::string& name) const;
  /// Whether the option, or one of the group, was given; a default does not count.
  bool Has(const std::string& name) const;
  int ParamCount(const std::string& name) const;

  /// Sets the option's only value, as if it had been given.
  void SetParam(const std::string& name, const std::string& value);

 private:
  friend class Args;
  struct ParamValue {
    std::vector<std::string> values;
    bool given = false;
  };

  std::vector<std::string> args_;
  std::map<std::string, ParamValue> params_;
  std::map<std::string, std::string> groups_;  // group: the option of it that was given
};

/// The description of a program's command line.
class Args {
 public:
  /// Ends every wrong command line, and "--help"; what() is the program's help and a line that says what is wrong.
  class UsageError : public std::exception {
   public:
    explicit UsageError(std::string text) : text_(std::move(text)) {}
    const char* what() const noexcept override { return text_.c_str(); }

   private:
    std::string text_;
  };

  /// One option. Setters return it, so that a program's options are one chain.
  class Arg {
   public:
    using Validator = bool (*)(std::string&);

    Arg(const Arg&) = delete;
    Arg& operator=(const Arg&) = delete;

    /// Adds an option beside this one, or one below it that is known only after this one was given. The letter is its
    /// short name, a blank for none.
    Arg& AddOption(const std::string& name, char letter, const std::string& help);
    Arg& AddSuboption(const std::string& name, char letter, const std::string& help);
    /// The option above this one.
    Arg& Last();

    /// The option takes a value; so it does with a default or a validator, which may also rewrite the value.
    Arg& SetParam();
    Arg& SetDefault(const std::string& value);
    Arg& SetValidator(Validator validator);
    /// Only one option of a group may be given.
    Arg& SetGroup(const std::string& group);
    /// The option, or one of its group, must be given. Outside a group it takes a value.
    Arg& SetRequired();
    /// May be given several times, and keeps all values.
    Arg& SetMultiple();
    /// The value never reaches the log.
    Arg& SetSecret();

    /// Help for this option and those below it.
    std::string Usage(int indent) const;

   private:
    friend class Args;
    Arg(Arg* parent, const std::string& name, char letter, const std::string& help);

    Arg* parent_;
    std::string name_, group_, help_, default_;
    Validator validator_ = nullptr;
    std::vector<std::unique_ptr<Arg>> children_;
    int value_count_ = 0;
    char letter_;
    bool required_ = false, multiple_ = false, secret_ = false;
  };

  explicit Args(const std::string& description);

  Arg& AddOption(const std::string& name, char letter, const std::string& help);

  /// Reads the arguments after the program's name; returns how many of them are no options. Throws UsageError.
  int Parse(int argc, const char* const* argv);

  /// Throws the help with a message below it. Without a message the first stray argument is named.
  [[noreturn]] void Usage(const std::string& message) const;

  /// What the last Parse found; null before it.
  Result* operator->() const { return result_.get(); }
  std::shared_ptr<Result> GetResult() const { return result_; }
  std::string operator[](const std::string& name) const { return (*result_)[name]; }

 private:
  class Reader;

  std::string description_;
  Arg root_;
  std::shared_ptr<Result> result_;
};

}  // namespace axo_args
