/*
 * Holds the signing algorithms in one table and answers from it what a tool calls them, whether
 * their keys have a size and which of them zones can be signed with. The lists for DS records
 * stand apart from that table, and the NSEC3 parameters get a random salt.
 */
#include <dns/dns.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>

namespace tvo_dns {
namespace {

const struct {
  const char *number, *named, *pdns;
  bool has_size;
} algorithms[] = {{"8", "RSASHA256", "rsasha256", true},
                  {"10", "RSASHA512", "rsasha512", true},
                  {"13", "ECDSAP256SHA256", "ecdsa256", false},
                  {"14", "ECDSAP384SHA384", "ecdsa384", false},
                  {"15", "ED25519", "ed25519", false}};

}  // namespace

std::string GetAlgorithmName(const std::string& kind, const std::string& algorithm) {
  for (const auto& known : algorithms)
    if (algorithm == known.number) return kind == "pdns" ? known.pdns : known.named;
  throw Fail("algorithm", algorithm);
}

bool HaveAlgorithmSize(const std::string& algorithm) {
  for (const auto& known : algorithms)
    if (algorithm == known.number) return known.has_size;
  // An unknown number is no error here, unlike in GetAlgorithmName.
  return false;
}

std::string Nsec3Salt() {
  return str::Lower(str::hex::Encode(str::Random(12)));
}

std::string Nsec3Params() {
  return "1 0 10 " + Nsec3Salt();
}

StringVector Connection::SigningAlgorithms() const {
  StringVector numbers;
  for (const auto& known : algorithms) numbers.push_back(known.number);
  return numbers;
}

StringVector Connection::AllDnssecAlgorithms() const {
  // Wider than the table: a DS record may name 5, 7 or 16, but GetAlgorithmName throws for them.
  return {"5", "7", "8", "10", "13", "14", "15", "16"};
}

StringVector Connection::AllDsDigestAlgorithms() const {
  return {"1", "2", "4"};
}

}  // namespace tvo_dns
