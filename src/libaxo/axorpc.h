#pragma once
#include <libaxo/axoerr.h>

#include <iosfwd>
#include <memory>
#include <string>

/// Requests to servers elsewhere.
namespace axo_rpc {

/// How many names a listing may have that somebody's server sends. One of a single letter takes a hundred bytes here.
constexpr size_t MostNames = 100'000;
/// And how many bytes all its names. A customer can have the panel read his own server's often at a time.
constexpr size_t LongestListing = 8 << 20;

/// What a request or connection failed of.
class Fail : public axo_err::Error {
 public:
  /// An error of type "rpc". The value tells the reason too.
  explicit Fail(const std::string& object, const std::string& reason = {});
  /// One of type "ssh", with the object's full word in the catalogue; the detail is a word there too, or empty.
  Fail(const std::string& object, const std::string& detail, const std::string& value);
};

class Multi;

/// HTTP and HTTPS requests, one after the other over connections that are kept. Settings hold for all later requests;
/// copies share them. Answers are written to the caller's stream as they come; a stream that has failed is returned as
/// it is, without a request.
///
/// Servers are checked by certificate and name. Redirects are followed, 30 at most. A request that fails, and an answer
/// with an error status, throw an axo_err::Error of type "rpc".
class HttpQuery {
 public:
  HttpQuery();
  virtual ~HttpQuery();

  /// Seconds for connecting, and for a whole request. 0 means no limit as long as bytes come or go: see SetPatience.
  HttpQuery& SetTimeout(size_t seconds);
  /// Seconds after which a request without a single byte is given up, unless it has a time limit: ten minutes at first.
  HttpQuery& SetPatience(size_t seconds);
  /// Takes no more than so many bytes of an answer. One that is cut leaves a failed stream and throws nothing. Without
  /// such a limit, a std::ostringstream takes 16 MiB, and a longer answer is an error.
  HttpQuery& SetMaxSize(size_t bytes);
  /// Keeps the cookies that servers send, for the later requests.
  HttpQuery& EnableCookie();
  /// Adds a header line, also a second one of that name.
  HttpQuery& AddHeader(const std::string& name, const std::string& value);
  HttpQuery& AddHeader(const std::string& line);
  /// Changes the first header of that name, or adds it. A blank value leaves out the library's own default too.
  HttpQuery& SetHeader(const std::string& name, const std::string& value);
  HttpQuery& DropHeader(const std::string& name);
  HttpQuery& SetCookie(const std::string& text);
  /// The interface, address or name from which to connect.
  HttpQuery& SetSource(const std::string& source);
  /// Reaches a host under this address, whatever its name stands for. The server must still prove to be that host.
  HttpQuery& SetAddress(const std::string& host, const std::string& ip);
  /// A file with authorities to trust besides those that the system trusts.
  HttpQuery& SetCaInfo(const std::string& path);
  /// Trusts the server for its public key instead of an authority's word: "sha256//" and the key's digest in base64.
  HttpQuery& SetPeerKey(const std::string& key);
  /// The client's own certificate and key.
  HttpQuery& SetCertifacate(const std::string& cert, const std::string& key, const std::string& password);
  /// Answers of every status are good.
  HttpQuery& AcceptAnyResponse();
  /// Puts the answer's header lines before its body.
  HttpQuery& AcceptHeader();
  /// Changes nothing: all that it could ever choose was a version that is no longer safe.
  HttpQuery& SetSslVersion(int version);
  HttpQuery& SetFollowRedirect(bool follow);
  /// Runs the requests side by side with others: see Multi.
  HttpQuery& SetMulti(Multi* multi);

  /// Of the last answer.
  int Status() const;
  /// A header of the last answer, whatever the case of its name; empty when it has none.
  std::string Header(const std::string& name) const;

  /// A request by its verb in capital letters. A GET has no body.
  std::ostream& Send(const std::string& method, const std::string& url, const std::string& body, std::ostream& out);
  virtual std::ostream& Get(const std::string& url, std::ostream& out);
  virtual std::ostream& Head(const std::string& url, std::ostream& out);
  virtual std::ostream& Delete(const std::string& url, std::ostream& out);
  virtual std::ostream& Delete(const std::string& url, const std::string& body, std::ostream& out);
  virtual std::ostream& Post(const std::string& url, const std::string& body, std::ostream& out);
  virtual std::ostream& Put(const std::string& url, const std::string& body, std::ostream& out);
  virtual std::ostream& Put(const std::string& url, std::istream& in, std::ostream& out);
  virtual std::ostream& Patch(const std::string& url, const std::string& body, std::ostream& out);
  virtual std::ostream& Propfind(const std::string& url, const std::string& body, std::ostream& out);
  virtual std::ostream& Mkcol(const std::string& url, const std::string& body, std::ostream& out);

 private:
  struct Implementation;
  std::shared_ptr<Implementation> impl_;
};

/// Runs requests side by side in one thread:
///
///   axo_rpc::Multi multi;
///   for (auto& site : sites) site.query.SetMulti(&multi).Get(site.url, site.answer);
///   while (!multi.empty()) Show(multi.Wait());
///
/// A request begins with its verb, which returns at once, and goes on while somebody waits. What still runs when the
/// Multi goes is given up. Streams must stay until then.
class Multi {
 public:
  struct Result {
    HttpQuery query;
    std::ostream* out;  // has failed when the request has
    std::string url;
  };

  Multi();

  /// Whether every request has been handed back.
  bool empty() const;
  /// The next request that is done, whichever it is.
  Result Wait();

 private:
  friend class HttpQuery;
  struct Data;
  std::shared_ptr<Data> data_;
};

// Whole files. A limit is in bytes; 0 means none.

/// What stands there, or its beginning when there is more than the limit. Failures are logged and give an empty text.
std::string FetchString(const std::string& url, size_t limit);
/// The same for a server with several addresses: asks all of them, the first good answer counts. Throws when each of
/// them failed; an answer longer than the limit is a failure.
std::string FastFetchString(const std::string& url, size_t limit);
/// 0 when the server doesn't tell.
long long FetchFileSize(const std::string& url, const std::string& source = {});
/// Whether all of it came. Failures are logged. A file that is larger than the limit leaves as much as that; a transfer
/// that breaks off leaves none.
bool FetchFile(const std::string& url, const std::string& path, size_t limit);
/// The same from an address of this server.
bool FetchFileWithSource(const std::string& url, const std::string& source, const std::string& path, size_t limit);

}  // namespace axo_rpc
