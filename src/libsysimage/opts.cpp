#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libsysimage/opts.h>
#include <libsysimage/str_utils.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>

static axo_log::Module logger("sbin_utils", "core");

namespace opts {

namespace {

constexpr char Copyright[] = "Copyright (C) the Panvera developers";

std::string Red(const std::string& text) {
  return "\033[1;31m" + text + "\033[0m";
}

std::string Green(const std::string& text) {
  return "\033[1;32m" + text + "\033[0m";
}

}  // namespace

Arg::Arg(const std::string& name, Args* args, bool required, bool takes_value)
    : Arg(name, '\0', args, required, takes_value) {}

Arg::Arg(char letter, Args* args, bool required, bool takes_value) : Arg("", letter, args, required, takes_value) {}

Arg::Arg(const std::string& name, char letter, Args* args, bool required, bool takes_value)
    : name(name), letter(letter), required(required), takes_value(takes_value) {
  args->Register(this);
}

void Arg::Depends(Arg& other, const std::string& value) {
  dependencies.emplace_back(&other, value);
  takes_value = true;
}

std::string Arg::OnUsage() const {
  const std::string option = letter ? std::string("-") + letter : "";
  return "\t" + str::Append(option, name.empty() ? "" : "--" + name, " | ");
}

std::string Arg::mk_id() const {
  return name + "---" + letter;
}

void Args::OnUnrecognize(const StringVector& words) {
  for (const auto& word : words) {
    AXO_LOG(logger, WARNING, "Unrecognized option: %s", word.c_str());
    std::cerr << "unrecognized option: " << word << std::endl;
  }
}

void Args::Register(Arg* arg) {
  AXO_DEBUG(logger, "Register %s (%c)", arg->name.c_str(), arg->letter);
  for (const Arg* other : args_) {
    if (!(arg->letter && arg->letter == other->letter) && (arg->name.empty() || arg->name != other->name)) continue;
    std::cerr << "\tDublicate argument " << other->DisplayName() << std::endl;
    throw axo_err::Error("dublicate").add_param("name", other->DisplayName());
  }
  args_.push_back(arg);
}

void Args::AddRelationship(Arg& arg, const std::string& value, Arg& other, const std::string& other_value) {
  relationships_[{&arg, value}].push_back({&other, other_value});
  other.takes_value = true;
}

// -1: empty, 0: no option, 1: letters, 2: a name.
int Args::paramType(const std::string& word) {
  if (word.empty()) return -1;
  const auto dashes = word.find_first_not_of('-');
  return dashes == std::string::npos && word.size() < 3 ? 0 : static_cast<int>(std::min<std::size_t>(dashes, 2));
}

bool Args::parseOne(const std::string& word, const char* next) {
  const int type = paramType(word);
  if (type < 0) return false;
  if (type == 0) {
    words_.push_back(word);
    return false;
  }
  bool found = false, taken = false;
  for (Arg* arg : args_) {
    const bool named = type == 2;
    if (named ? arg->name.empty() || "--" + arg->name != word
              : !arg->letter || arg->present || word.find(arg->letter) == std::string::npos)
      continue;
    found = arg->present = true;
    if (!arg->takes_value) continue;
    arg->has_value = next && (named || word.back() == arg->letter);
    if (!arg->has_value) continue;
    arg->value = next;
    taken = true;
  }
  if (!found) unrecognized_.push_back(word);
  return taken;
}

bool Args::Parse(int argc, const char* const* argv) {
  const std::string program = argc > 0 ? argv[0] : "";
  for (int i = 1; i < argc; ++i)
    if (parseOne(argv[i], i + 1 < argc ? argv[i + 1] : nullptr)) ++i;

  if (copyright_.present) {
    std::cout << Copyright << std::flush;
    std::exit(0);
  }
  if (!unrecognized_.empty()) {
    OnUnrecognize(unrecognized_);
    std::exit(1);
  }
  if (help_.present) {
    OnUsage(program);
    std::exit(0);
  }
  if (version_.present) {
    OnVersion(program);
    std::exit(0);
  }
  for (Arg* arg : args_) Reinit(*arg);
  MovePositions();
  if (!Check()) {
    OnUsage(program);
    std::exit(1);
  }
  CheckRelationships();
  return true;
}

// What was given as an option leaves its free word to the next one.
void Args::MovePositions() {
  for (Arg* arg : args_) {
    if (arg->position == -1 || !arg->present) continue;
    const int gone = std::exchange(arg->position, -1);
    for (Arg* other : args_)
      if (other->position > gone) --other->position;
  }
}

bool Args::Check() {
  bool good = true;
  for (std::size_t i = 0; i < args_.size(); ++i) {
    Arg& arg = *args_[i];
    if (!arg.present && arg.position >= 0 && static_cast<std::size_t>(arg.position) < words_.size()) {
      arg.present = arg.has_value = true;
      arg.value = words_[arg.position];
      Reinit(arg);
      i = -1;  // others may depend on this value
    } else if (!CheckOne(arg)) {
      good = false;
    }
  }
  return good;
}

bool Args::CheckOne(Arg& arg) {
  const bool needed = std::any_of(arg.dependencies.begin(), arg.dependencies.end(),
                                  [](const auto& other) { return other.first->value == other.second; });
  const std::string name = Red(arg.DisplayName());
  if (!arg.present) {
    if (!arg.required && !needed) return true;
    std::cerr << "\tMissed argument " << name << std::endl;
    return false;
  }
  bool good = true;
  if ((arg.takes_value || needed) && !arg.has_value) {
    std::cerr << "\tArgument " << name << " require value" << std::endl;
    good = false;
  }
  if (arg.validator && !arg.validator(arg.value)) {
    std::cerr << "\tArgument " << name << " has invalid value" << std::endl;
    good = false;
  }
  return good;
}

void Args::CheckRelationships() const {
  for (Arg* arg : args_) {
    const auto entry = relationships_.find({arg, arg->value});
    if (entry == relationships_.end()) continue;
    const auto& others = entry->second;
    if (std::any_of(others.begin(), others.end(), [](const auto& other) { return other.arg->value == other.value; }))
      continue;
    std::cerr << "Argument " << Red("'" + arg->DisplayName() + "'='" + arg->value + "'")
              << " needs one of the next arguments and values " << std::endl;
    for (const auto& other : others)
      std::cerr << "\t" << other.arg->DisplayName() << " = " << Green(other.value) << std::endl;
    std::exit(1);
  }
}

Arg& Args::Get(const std::string& name) const {
  for (Arg* arg : args_)
    if (arg->name == name) return *arg;
  std::cerr << "\tArgument missed " << name << std::endl;
  throw axo_err::Missed("argument", name);
}

Arg& Args::Get(char letter) const {
  for (Arg* arg : args_)
    if (arg->letter == letter) return *arg;
  std::cerr << "\tArgument missed " << letter << std::endl;
  throw axo_err::Missed("argument", std::string(1, letter));
}

void Args::DumpArgs() const {
  for (const Arg* arg : args_) {
    std::cout << arg->DisplayName() << ": \n"
              << "\tExists: " << str::ToStr(arg->present) << "\n\tHasOpt: " << str::ToStr(arg->has_value) << "\n";
    if (arg->has_value) std::cout << "\tOpt: " << arg->value << "\n";
  }
  std::cout << std::flush;
}

void Args::Reinit(Arg& arg) {
  if (!arg.has_value ||
      std::find(arg.reinit_values.begin(), arg.reinit_values.end(), arg.value) == arg.reinit_values.end())
    return;
  OnReinit(arg);
  arg.reinit_values.clear();
}

void Dump(int argc, const char* const* argv, bool joined) {
  const StringVector words(argv, argv + argc);
  if (joined) {
    AXO_LOG(logger, INFO, "run with: %s", str::Join(words, " ").c_str());
    return;
  }
  for (const auto& word : words) AXO_DEBUG(logger, "param: %s", word.c_str());
}

}  // namespace opts
