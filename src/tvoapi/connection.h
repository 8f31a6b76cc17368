#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axotypes.h>

#include <cstddef>
#include <iosfwd>
#include <memory>
#include <string>

namespace tvo_api {

class Body;
class OutputFormat;

/// One request as it came: environment, parameters, uploads, the caller's session id, language and theme. It belongs to
/// the thread that serves it. Using it before Init is an assertion.
///
/// Parameters "internal_..." never come from outside: functions use them among themselves, and GetParams leaves them
/// out.
class BaseConnection {
 public:
  BaseConnection();
  virtual ~BaseConnection();
  BaseConnection(const BaseConnection&) = delete;
  BaseConnection& operator=(const BaseConnection&) = delete;

  // What is missing reads as an empty text.
  virtual std::string env(const std::string& name) const;
  /// The whole body, however large.
  virtual std::string postdata() const;
  virtual std::string param(const std::string& name) const;
  virtual bool has_param(const std::string& name) const;
  /// Content of the file uploaded in that field; the parameter of that name holds the file's name.
  virtual std::string file(const std::string& name) const;
  /// The same where it lies, for a file that may be large. Only the connection that has read the request has it.
  Body upload(const std::string& name) const;
  virtual std::string authId() const;
  virtual std::string theme() const;
  virtual std::string lang() const;
  virtual const OutputFormat& format() const;
  virtual bool hasCookie() const;
  /// It came over the administrator's socket, to which only root has access.
  virtual bool isAdmin() const;
  /// A function of this process calls.
  virtual bool isInternal() const;
  /// Both append names.
  virtual void GetEnv(StringVector& names) const;
  virtual void GetParams(StringVector& names) const;
  /// The parameters as a query for that function, with "*" in place of secrets.
  virtual std::string GetQueryString(const std::string& func) const;
  /// How much the client wants a language: 0 not at all.
  virtual double GetLangWeight(const std::string& lang) const;

  /// Reads the request, once. Later calls only refuse when the request was restarted too often.
  void Init();
  /// Counts a restart; negative when there were too many.
  int inc_restart_count();

  void set_env(const std::string& name, const std::string& value);
  void set_postdata(const std::string& data);
  void set_postdata(const Body& body);
  /// Some names do more: "lang", "theme" and "auth" choose those; an empty "elid" or "redirect" is dropped.
  void set_param(const std::string& name, const std::string& value);
  /// For outside callers.
  void set_in_param(const std::string& name, const std::string& value);
  void del_param(const std::string& name);
  void set_file(const std::string& name, const std::string& content);
  void set_file(const std::string& name, const Body& content);
  void set_authId(const std::string& id);
  /// A theme that isn't installed is ignored, and so is an unknown language when it is to be checked.
  void set_theme(const std::string& theme);
  void set_lang(const std::string& lang, bool check);
  void set_format(const OutputFormat& format);
  void set_hasCookie(bool has);

  /// Reads parameters from "a=1&b=2". A name that comes again adds ", " and its value.
  void ParseQueryString(const std::string& text);
  /// Reads parameters and files from the body, given its content type. The files stay where the body is.
  void ParseMultipart(const std::string& type);

 protected:
  /// Reads the request into the data that Init has made.
  virtual void RealInit() = 0;
  std::string GetDefaultTheme() const;

 private:
  struct Data;
  const Data& Get() const;
  Data& Set();
  bool HidesValue() const;

  std::unique_ptr<Data> data_;
};

/// A request from outside, read from the process's socket. RealInit calls ReadEnv and then ReadParams. Whatever is
/// sent, little of it comes into memory: a request with too much text or too many parameters fails.
class Connection : public BaseConnection {
 public:
  /// Reads "NAME=value" records, each behind its length in 4 or 8 bytes, up to an empty one.
  void ReadEnv();
  /// Reads the query or the body, and the wanted output format.
  void ReadParams();

 protected:
  virtual std::ostream& out() = 0;
  virtual std::istream& in() = 0;
  /// The body, which comes over `in` behind the environment unless it was put elsewhere.
  virtual Body body();

 private:
  void Read(char* buffer, size_t size);
  Body ReadBody();
  void ReadRecords();
  void ReadForwarded();
  void DropDefaultPort();
  bool ReadCookies();  // whether they tell a language
};

/// Connections for calls of functions inside the process. The query is parameters like "elid=bob&name=Bob".
std::shared_ptr<BaseConnection> InternalConnection(const std::string& func, const std::string& query);
/// With the environment, language and theme of another request, which must outlive it.
std::shared_ptr<BaseConnection> InternalConnection(const BaseConnection& base, const std::string& func,
                                                   const std::string& query);
/// With its parameters too, where the query has none of that name.
std::shared_ptr<BaseConnection> InheritedConnection(const BaseConnection& base, const std::string& func,
                                                    const std::string& query);

}  // namespace tvo_api
