#include <libaxo/axoclient.h>
#include <libaxo/axoclient/peer.h>
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

namespace axo_client {

namespace {

const char File[] = "etc/known_panels";
const char Signed[] = "signed";

using axo_rpc::Owner;

std::string HostAndPort(const std::string& url) {
  if (axo_rpc::UrlPart(url, CURLUPART_SCHEME) != "https") return "";
  return str::Lower(axo_rpc::UrlPart(url, CURLUPART_HOST)) + ":" +
         axo_rpc::UrlPart(url, CURLUPART_PORT, CURLU_DEFAULT_PORT);
}

std::string KeyOf(const std::string& certificate) {
  const Owner<BIO, BIO_free> text(BIO_new_mem_buf(certificate.data(), static_cast<int>(certificate.size())));
  const Owner<X509, X509_free> x509(PEM_read_bio_X509(text.get(), nullptr, nullptr, nullptr));
  if (!x509) return "";
  unsigned char* key = nullptr;
  const int size = i2d_X509_PUBKEY(X509_get_X509_PUBKEY(x509.get()), &key);
  if (size <= 0) return "";
  const std::string bytes(reinterpret_cast<char*>(key), size);
  OPENSSL_free(key);
  return "sha256//" + str::base64::Encode(axo_hash::Hash(axo_hash::htSha256).Update(bytes).Str());
}

// Connects and hangs up, without a word: "signed", the server's key, or nothing when it can't be reached.
std::string Identify(const std::string& host) {
  const Owner<CURL, curl_easy_cleanup> curl(curl_easy_init());
  curl_easy_setopt(curl.get(), CURLOPT_URL, ("https://" + host + "/").c_str());
  curl_easy_setopt(curl.get(), CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl.get(), CURLOPT_TIMEOUT, 30L);
  curl_easy_setopt(curl.get(), CURLOPT_CONNECT_ONLY, 1L);
  if (curl_easy_perform(curl.get()) == CURLE_OK) return Signed;

  curl_easy_setopt(curl.get(), CURLOPT_SSL_VERIFYPEER, 0L);
  curl_easy_setopt(curl.get(), CURLOPT_SSL_VERIFYHOST, 0L);
  curl_easy_setopt(curl.get(), CURLOPT_CERTINFO, 1L);
  curl_certinfo* chain = nullptr;
  if (curl_easy_perform(curl.get()) != CURLE_OK ||
      curl_easy_getinfo(curl.get(), CURLINFO_CERTINFO, &chain) != CURLE_OK || !chain || chain->num_of_certs < 1)
    return "";
  for (const curl_slist* item = chain->certinfo[0]; item; item = item->next)
    if (const std::string text = item->data; text.starts_with("Cert:")) return KeyOf(text.substr(5));
  return "";
}

bool IsDistrust(const axo_err::Error& failure) {
  for (const auto code : {CURLE_PEER_FAILED_VERIFICATION, CURLE_SSL_PINNEDPUBKEYNOTMATCH})
    if (failure.value().ends_with(curl_easy_strerror(code))) return true;
  return false;
}

}  // namespace

Peer::Peer(const std::string& url) : host_(HostAndPort(url)) {
  for (auto text = axo_file::ReadE(File); !text.empty();) {
    auto line = str::GetWord(text, '\n');
    if (str::GetWord(line) == host_) proof_ = str::Trim(line);
  }
}

std::string Peer::Key() const {
  return proof_ == Signed ? "" : proof_;
}

void Peer::Met() {
  // A server that had a signed certificate once must not be met with less later.
  if (proof_.empty()) Remember(Signed);
}

void Peer::Forget() {
  if (!proof_.empty()) Remember("");
}

bool Peer::Learn(const axo_err::Error& failure) {
  if (host_.empty() || !IsDistrust(failure)) return false;
  const auto proof = Identify(host_);
  if (proof.empty() || proof == proof_) return false;
  if (!proof_.empty() && proof != Signed)
    throw Fail("peer_key", host_).add_param("known", proof_).add_param("given", proof).add_param("file", File);
  Remember(proof);
  return true;
}

void Peer::Remember(const std::string& proof) {
  proof_ = proof;
  if (host_.empty()) return;
  axo_file::Lock file;
  file.DoLock(File, true);
  std::string lines;
  for (auto text = file.Read(); !text.empty();) {
    const auto line = str::GetWord(text, '\n');
    if (str::CGetWord(line) != host_) lines += line + "\n";
  }
  if (!proof.empty()) lines += host_ + " " + proof + "\n";
  file.Write(lines);
}

}  // namespace axo_client
