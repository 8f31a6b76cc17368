/*
 * Turns the text form of a storage into a sorted map of parameters and back. The getters read
 * params_, while text_ keeps the last text given, so SetParam and DropParam change only the map
 * and Init undoes them. The functions at the end pack a private key so that a parameter can hold
 * it.
 */
#include <libaxo/axoerr.h>
#include <libaxo/axohash.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <storage/token.h>

#include <algorithm>
#include <utility>

namespace backup2 {

BackupToken::BackupToken(const std::string& text) : text_(text) {
  Init();
}

void BackupToken::Init() {
  params_.clear();
  str::Split(text_, ";", params_);
}

void BackupToken::Reset(const std::string& text) {
  text_ = text;
  Init();
}

void BackupToken::Erase() {
  Reset({});
}

std::string BackupToken::GetParam(const std::string& name) const {
  const auto param = params_.find(name);
  return param == params_.end() ? std::string() : param->second;
}

std::string BackupToken::Hash() const {
  if (!IsEncrypted()) return {};
  const std::string password = str::base64::Decode(GetParam("arch_password"));
  return str::hex::Encode(axo_hash::Hash(axo_hash::htSha256).Update(password));
}

std::string BackupToken::Str() const {
  return str::Join(params_, ";");
}

// Not symmetric: only this side's parameters are looked at, and one that is missing there equals
// an empty one here.
bool BackupToken::operator==(const BackupToken& other) const {
  return std::all_of(params_.begin(), params_.end(), [&](const auto& param) {
    return param.first == "arch_password" || other.GetParam(param.first) == param.second;
  });
}

BackupToken& BackupToken::SetParam(const std::string& name, const std::string& value) {
  // As a signed char, a byte of a UTF-8 letter would be negative and so count as a control
  // character.
  const auto breaks = [](unsigned char c) { return c == ';' || c < ' ' || c == 0x7f; };
  // The value may be a secret, and errors are logged.
  if (std::any_of(value.begin(), value.end(), breaks)) throw axo_err::Value(name, {});
  if (!value.empty()) params_[name] = value;
  return *this;
}

void BackupToken::DropParam(const std::string& name) {
  params_.erase(name);
}

std::string GetExtByToken(const BackupToken& token) {
  return token.IsEncrypted() ? ".tgz.aes" : ".tgz";
}

std::string EscapeKey(std::string text) {
  // Must come before the bare newline: the other way round "A\r\nB" would keep its \r, which
  // SetParam refuses.
  str::inpl::Replace(text, "\r\n", "#rn");
  str::inpl::Replace(text, "\n", "#rn");
  return str::inpl::Replace(text, " ", "#ws");
}

std::string UnescapeKey(std::string text) {
  str::inpl::Replace(text, "#rn", "\n");
  str::inpl::Replace(text, "#ws", " ");
  // ssh refuses a key whose last line has no end.
  if (!text.empty() && text.back() != '\n') text += '\n';
  return text;
}

void GetLocalTokenNodes(const BackupToken&, StringMap&) {}

}  // namespace backup2
