/*
 * Fetches an address into a string or a file in one call, over HttpQuery. FetchString and the two
 * functions for files run inside Try, so a failure becomes a log line and an empty or false
 * result, while FetchFileSize lets exceptions through. FastFetchString asks several addresses of a
 * host at once and returns the first answer whose stream is good.
 */
#include <libaxo/axofile.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <libaxo/axotest.h>

#include <list>
#include <sstream>

namespace axo_rpc {

namespace {

// What an attempt gives, or nothing after a line in the log.
template <class Attempt>
auto Try(Attempt attempt) -> decltype(attempt()) {
  try {
    return attempt();
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Fetch failed: %s", e.what());
  } catch (...) {
    AXO_LOG(logger, WARNING, "Fetch failed: unknown exception");
  }
  return {};
}

bool Download(const std::string& url, const std::string& source, const std::string& path, size_t limit) {
  axo_stream::OutStream file(path, std::ios_base::trunc);
  if (!file.IsOpen()) return false;
  try {
    if (limit && FetchFileSize(url, source) > static_cast<long long>(limit)) return false;
    // The length is what the server tells, or 0 when it tells none, so the limit is applied again
    // here: an answer that goes past it leaves failbit on the file, and the result is false.
    HttpQuery().SetSource(source).SetMaxSize(limit).Get(url, file);
  } catch (...) {
    axo_file::RemoveFile(path);
    throw;
  }
  file.Close();
  return file.good();
}

}  // namespace

std::string FetchString(const std::string& url, size_t limit) {
  return Try([&]() -> std::string {
    AXO_LOG(logger, EXTINFO, "FetchString('%s')", WithoutSecrets(url).c_str());
    std::ostringstream answer;
    HttpQuery().SetMaxSize(limit).Get(url, answer);
    // With a limit of 10, an answer of 50 bytes is cut after 10 and leaves failbit set; these 10
    // are still returned.
    const bool whole = answer.good() || answer.view().size() == limit;
    return whole ? answer.str() : "";
  });
}

std::string FastFetchString(const std::string& url, size_t limit) {
  auto host = UrlPart(url, CURLUPART_HOST);
  std::vector<std::string> ips;
  if (!host.empty() && host[0] != '[' && !test::Ip4(host)) ips = axo_net::GetHostIp(host);
  if (ips.size() < 2) return FetchString(url, limit);

  // A list, because each request keeps a pointer to its stream, and these must not move as more
  // are added.
  std::list<std::ostringstream> answers;
  // Declared after the streams, so it goes first when an early answer returns while others still
  // run.
  Multi multi;
  for (const auto& ip : ips)
    HttpQuery().SetMaxSize(limit).SetAddress(host, ip).SetMulti(&multi).Get(url, answers.emplace_back());
  while (!multi.empty()) {
    const auto result = multi.Wait();
    if (result.out->good()) return static_cast<std::ostringstream*>(result.out)->str();
  }
  throw axo_err::Error("rpc", "fetch", WithoutSecrets(url));
}

long long FetchFileSize(const std::string& url, const std::string& source) {
  std::stringstream answer;
  HttpQuery().SetSource(source).AcceptHeader().Head(url, answer);
  const std::string name = "Content-Length: ";
  for (std::string line; std::getline(answer, line);)
    if (line.starts_with(name)) return str::Int64(line.substr(name.size()));
  return 0;
}

bool FetchFile(const std::string& url, const std::string& path, size_t limit) {
  AXO_LOG(logger, EXTINFO, "FetchFile('%s', '%s')", WithoutSecrets(url).c_str(), path.c_str());
  return Try([&] { return Download(url, {}, path, limit); });
}

bool FetchFileWithSource(const std::string& url, const std::string& source, const std::string& path, size_t limit) {
  AXO_LOG(logger, EXTINFO, "FetchFileWithSource('%s', '%s', '%s')", WithoutSecrets(url).c_str(), source.c_str(),
          path.c_str());
  return Try([&] { return Download(url, source, path, limit); });
}

}  // namespace axo_rpc
