#include <libaxo/axohash.h>
#include <libaxo/axostr.h>
#include <openssl/crypto.h>
#include <tvoapi/action.h>
#include <tvoapi/stddb.h>
#include <tvoapi/totp.h>

#include <cstdint>
#include <ctime>
#include <stdexcept>

namespace tvo_api::totp {
namespace {

constexpr char Alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";
constexpr size_t SecretBytes = 40;

std::uint32_t PresentStep() {
  return static_cast<std::uint32_t>(time(nullptr) / 30);
}

std::string Code(const std::string& secret, std::uint32_t step) {
  const std::string key = Decode(secret);
  if (key.empty()) return {};
  std::string message(4, '\0');
  for (const int shift : {24, 16, 8, 0}) message += static_cast<char>(step >> shift);
  const std::string hash = axo_hash::Hmac(axo_hash::htSha1, key, message);
  const auto* part = reinterpret_cast<const unsigned char*>(hash.data()) + (hash[19] & 15);
  const std::uint32_t code = (part[0] & 0x7Fu) << 24 | part[1] << 16u | part[2] << 8u | part[3];
  return str::Format("%06u", code % 1000000);
}

}  // namespace

TotpTable::TotpTable()
    : IdTable("totp"),
      User(this, "user", 255),
      Login(this, "login", 255),
      Secret(this, "secret", 255),
      LastStep(this, "last_step") {}

bool TotpTable::FindByUser(const std::string& user) {
  return DbFind("user=?", user);
}

std::string Encode32Block(const std::string& data) {
  if (data.size() < 5) throw std::out_of_range("base32 block");
  std::uint64_t bits = 0;
  for (int i = 0; i < 5; ++i) bits = bits << 8 | static_cast<unsigned char>(data[static_cast<size_t>(i)]);
  std::string text(8, '\0');
  for (size_t i = 8; i-- > 0; bits >>= 5) text[i] = Alphabet[bits & 31];
  return text;
}

std::string Decode32Block(const std::string& text) {
  if (text.size() < 8) throw std::out_of_range("base32 block");
  std::uint64_t bits = 0;
  for (size_t i = 0; i < 8; ++i) {
    const auto digit = std::string(Alphabet).find(text[i]);
    // A secret that nobody can have made must not turn into a key that anybody can guess.
    if (digit == std::string::npos) return {};
    bits = bits << 5 | digit;
  }
  std::string data(5, '\0');
  for (size_t i = 5; i-- > 0; bits >>= 8) data[i] = static_cast<char>(bits & 255);
  return data;
}

std::string Encode(const std::string& data) {
  std::string text;
  if (data.size() != SecretBytes) return text;
  for (size_t at = 0; at < data.size(); at += 5) text += Encode32Block(data.substr(at, 5));
  return text;
}

std::string Decode(const std::string& text) {
  std::string data;
  if (text.size() % 8) return data;
  for (size_t at = 0; at < text.size(); at += 8) {
    const std::string block = Decode32Block(text.substr(at, 8));
    if (block.empty()) return {};
    data += block;
  }
  return data;
}

std::string GetHashPassword(const std::string& user, const std::string& secret) {
  std::string own = secret;
  if (own.empty()) {
    const auto table = GetDb()->Get<TotpTable>();
    if (table->FindByUser(user)) own = table->Secret.AsString();
  }
  return Code(own, PresentStep());
}

int FindStep(const std::string& secret, const std::string& code) {
  const std::uint32_t now = PresentStep();
  int found = 0;
  for (std::uint32_t step = now - 1; step <= now + 1; ++step) {
    const std::string good = Code(secret, step);
    if (!good.empty() && code.size() == good.size() && !CRYPTO_memcmp(good.data(), code.data(), good.size()))
      found = static_cast<int>(step);
  }
  return found;
}

bool IsConfirm(const Session& ses) {
  if (ses.action.name() == "totp.confirm" && ses.Param("call_func") != "group") return true;
  return GetDb()->Get<TotpTable>()->FindByUser(ses.auth.name()) && ses.auth.ext("totp_status") != "on";
}

TVO_MODULE(totp_auth, "axo:last") {
  GetDb()->Register<TotpTable>();
}

}  // namespace tvo_api::totp
