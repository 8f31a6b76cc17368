#pragma once
#include <iosfwd>
#include <memory>
#include <string>

/// Requests to servers elsewhere.
namespace axo_rpc {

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

  /// Seconds for connecting, and for a whole request; 0 means no limit.
  HttpQuery& SetTimeout(size_t seconds);
  /// Takes no more than so many bytes of an answer. One that is cut leaves a failed stream and throws nothing.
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
  /// A file with authorities to trust.
  HttpQuery& SetCaInfo(const std::string& path);
  /// Trusts the server for its public key instead of an authority's word: "sha256//" and the key's digest in base64.
  HttpQuery& SetPeerKey(const std::string& key);
  /// The client's own certificate and key.
  HttpQuery& SetCertifacate(const std::string& cert, const std::string& key, const std::string& password);
  /// Answers of every status are good.
  HttpQuery& AcceptAnyResponse();
  /// Puts the answer's header lines before its body.
  HttpQuery& AcceptHeader();
  HttpQuery& SetSslVersion(int version);
  HttpQuery& SetFollowRedirect(bool follow);
  /// Runs the requests side by side with others: see Multi.
  HttpQuery& SetMulti(Multi* multi);

  /// Of the last answer.
  int Status() const;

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

}  // namespace axo_rpc
