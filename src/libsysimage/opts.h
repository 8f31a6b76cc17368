#pragma once
#include <libaxo/axotypes.h>

#include <map>
#include <string>
#include <utility>
#include <vector>

/// The command line of a program: options with a long name or a letter, values, and words by their place.
///
///   struct Arguments : opts::Args {
///     opts::Arg file{"file", 'f', this, true, true};
///     void OnUsage(const std::string& program) override { … }
///   } args;
///   args.file.SetPosition(0);
///   args.Parse(argc, argv);
///   Work(args.file.value);
///
/// `Parse` ends the program after help, version and every fault of the user, which it explains on standard error.
namespace opts {

class Args;

/// One argument. It belongs to the program, and stays where it is while the parser knows it.
class Arg {
 public:
  /// Throw an axo_err::Error "dublicate" when another one has the name or the letter.
  Arg(const std::string& name, Args* args, bool required, bool takes_value);
  Arg(const std::string& name, char letter, Args* args, bool required, bool takes_value);
  Arg(char letter, Args* args, bool required, bool takes_value);
  Arg(const Arg&) = delete;
  Arg& operator=(const Arg&) = delete;

  /// Tells whether a value is good, and may rewrite it.
  using Validator = bool (*)(std::string& value);
  void SetValidator(Validator validator) { this->validator = validator; }
  /// The argument may be given as the free word with this number, from 0.
  void SetPosition(int position) { this->position = position; }
  /// Required, with a value, when the other argument has that value.
  void Depends(Arg& other, const std::string& value);

  std::string OnUsage() const;
  std::string mk_id() const;
  bool operator<(const Arg& other) const { return mk_id() < other.mk_id(); }
  /// As it stands in messages.
  std::string DisplayName() const { return name.empty() ? std::string(1, letter) : name; }

  const std::string name;
  const char letter;  // 0: none
  bool present = false;
  std::string value;
  bool has_value = false;
  bool required;
  bool takes_value;
  std::vector<std::pair<Arg*, std::string>> dependencies;
  StringVector reinit_values;  // with one of them Args::OnReinit runs, once
  Validator validator = nullptr;
  int position = -1;
};

class Args {
 public:
  struct ArgRelationshipPair {
    Arg* arg;
    std::string value;
    bool operator==(const ArgRelationshipPair& other) const = default;
    bool operator<(const ArgRelationshipPair& other) const { return Text() < other.Text(); }

   private:
    std::string Text() const { return arg->mk_id() + "--" + value; }
  };

  Args() = default;
  Args(const Args&) = delete;
  Args& operator=(const Args&) = delete;

  virtual void OnReinit(Arg& /*arg*/) {}
  virtual ~Args() = default;
  virtual void OnUsage(const std::string& /*program*/) {}
  virtual void OnVersion(const std::string& /*program*/) {}
  virtual void OnUnrecognize(const StringVector& words);

  void Register(Arg* arg);
  /// Where the one has this value, the other one must have that, or another one that was named for it.
  void AddRelationship(Arg& arg, const std::string& value, Arg& other, const std::string& other_value);
  /// True, or the program ends.
  bool Parse(int argc, const char* const* argv);
  /// Throw axo_err::Missed.
  Arg& Get(const std::string& name) const;
  Arg& Get(char letter) const;
  void DumpArgs() const;
  void Reinit(Arg& arg);

 private:
  static int paramType(const std::string& word);
  bool parseOne(const std::string& word, const char* next);
  void MovePositions();
  bool Check();
  bool CheckOne(Arg& arg);
  void CheckRelationships() const;

  std::vector<Arg*> args_;
  StringVector words_, unrecognized_;
  Arg help_{"help", 'h', this, false, false};
  Arg version_{"version", 'V', this, false, false};
  Arg copyright_{'T', this, false, false};
  std::map<ArgRelationshipPair, std::vector<ArgRelationshipPair>> relationships_;
};

// For modules outside: nothing in this repository calls these.

/// Writes the command line to the log, in one line or a line for each word.
void Dump(int argc, const char* const* argv, bool joined);

}  // namespace opts
