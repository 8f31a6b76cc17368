#include "request.h"
#include <libaxo/axoerr.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <libaxo/db/cache.h>
#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/error.h>
#include <tvoapi/output.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>
#include "gate.h"
#include "upload.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <optional>
#include <sstream>
#include <thread>

namespace core {
namespace {

axo_log::Module logger("request", "core");

constexpr size_t MaxLogged = 4096;  // of a request's parameters: anybody may send millions

// ---- What runs now

using Clock = std::chrono::steady_clock;
axo_thread::Mutex running_lock;
std::map<std::string, Clock::time_point> running;  // threads, and since when

// A thread serves many requests and keeps its name.
const std::string& ThreadName() {
  static std::atomic<long> count{0};
  thread_local const std::string name = "request" + str::Str(++count);
  return name;
}

/// Makes a thread's work visible under its name, by which it can be stopped.
class Running {
 public:
  Running() {
    axo_thread::InitState(ThreadName(), "read");
    // Until it is known who asks, nothing is done in the name of the one before.
    for (const char* item : {"ip", "action", "level", "displayname", "realdisplayname"}) axo_thread::SetInfo(item, "");
    running_lock.Lock();
    running.emplace(ThreadName(), Clock::now());
    running_lock.Unlock();
  }
  ~Running() {
    running_lock.Lock();
    running.erase(ThreadName());
    running_lock.Unlock();
  }
  Running(const Running&) = delete;
};

/// One of the requests that a customer has at work. He can make them last, as by the dump that he loads into a
/// database, and with all threads he would keep everybody else waiting. So each may have as many as are left then: one
/// half, the next a quarter. The few of somebody who opens a page are always served.
class Share {
 public:
  explicit Share(const tvo_api::Authen& who)
      : user_(who.level() > 1 && who.level() < axo_access::Admin ? who.name() : "") {
    if (user_.empty()) return;
    running_lock.Lock();
    const long most = MostRequests(), own = shares[user_];
    const bool has_room = own < std::max(most - all, most / 12 + 1);
    if (has_room) {
      ++shares[user_];
      ++all;
    }
    running_lock.Unlock();
    if (!has_room) throw axo_err::Error("unavailable", "busy");
  }
  ~Share() {
    if (user_.empty()) return;
    running_lock.Lock();
    if (--shares[user_] == 0) shares.erase(user_);
    --all;
    running_lock.Unlock();
  }
  Share(const Share&) = delete;

 private:
  static inline std::map<std::string, long> shares;
  static inline long all = 0;
  const std::string user_;
};

std::atomic<bool> any_stopped{false};

// A thread that was asked to stop does so at every step from then on, also in its next request.
bool WasStopped() {
  if (!any_stopped) return false;
  const axo_thread::NoFail undisturbed;
  return axo_thread::GetState(ThreadName()).Failed();
}

// ---- The request

class Request : public tvo_api::Connection {
 public:
  Request(Door door, Sender sender, std::string data, const Upload* upload)
      : door_(door), sender_(sender), stream_(std::move(data)), upload_(upload) {}
  bool isAdmin() const override { return door_ != Door::Public; }

 protected:
  void RealInit() override {
    set_format(tvo_api::GetFormat("xml"));  // for the error when it can't even be read
    ReadEnv();
    if (sender_ == Sender::Local) set_env("REMOTE_ADDR", "127.0.0.1");
    if (!isAdmin() && str::StartsWith(env("HTTP_ACCEPT"), "text/html")) set_format(tvo_api::GetFormat("html"));
    ReadParams();
    ReadPath();
  }
  std::istream& in() override { return stream_; }
  std::ostream& out() override { return stream_; }
  tvo_api::Body body() override { return upload_ ? upload_->Result() : Connection::body(); }

 private:
  // "/api2/MANAGER/NAME" is a function that answers with JSON.
  void ReadPath() {
    const std::string path = env("SCRIPT_NAME"), start = "/api2/" + tvo_api::GetAxoName() + "/";
    if (!path.starts_with(start)) return;
    set_param("func", "api2");
    set_param("api2", path.substr(start.size()));
    if (!has_param("out")) set_format(tvo_api::GetFormat("json"));
  }

  const Door door_;
  const Sender sender_;
  std::stringstream stream_;
  const Upload* const upload_;
};

void Describe(const Request& request, const tvo_api::Authen& who) {
  axo_thread::SetInfo("ip", request.env("REMOTE_ADDR"));
  axo_thread::SetInfo("action", request.param("func"));
  axo_thread::SetInfo("level", str::Str(who.level()));
  axo_thread::SetInfo("displayname", who.name());
  axo_thread::SetInfo("realdisplayname", who.real("name"));
}

// Everything that the request changes on the server and in the databases holds when this returns, and is taken back
// when it throws.
axo_xml::Xml Run(Request& request, tvo_api::Authen& who) {
  while (true) {
    std::optional<Share> share;  // it counts until all is taken back, too
    try {
      who = tvo_api::Authenticate(request);
      Describe(request, who);
      const std::string func = Admit(request, who);
      // What another request waits for has its thread already.
      if (!request.isAdmin()) share.emplace(who);
      AXO_LOG(logger, INFO, "%s",
              ("Request [" + request.env("REMOTE_ADDR") + "][" + who.name() + "] " +
               request.GetQueryString(func).substr(0, MaxLogged))
                  .c_str());
      auto reply = tvo_api::InternalCall(request, who, tvo_api::GetAction(func));
      // It may have waited until he was suspended, and would open his sites again.
      if (!request.isAdmin() && tvo_api::HasEnded(who)) throw axo_err::Error("auth", "badid", "");
      const axo_thread::NoFail whole;  // a stop between two databases would leave half of it
      axo_db::CommitDatabases();
      axo_job::Commit();
      return reply;
    } catch (const tvo_api::_RestartRequest&) {
      axo_job::Rollback();
      request.inc_restart_count();
      request.Init();
    } catch (...) {
      axo_job::Rollback();
      throw;
    }
  }
}

// ---- The answer

// A page loads nothing from elsewhere and runs no script that isn't a file of ours. Browsers run those in XML too.
const char Policy[] =
    "default-src 'self'; img-src 'self' data:; object-src 'none'; base-uri 'none'; form-action 'self'; frame-ancestors "
    "'self'";

void AddWords(const axo_err::Error& error, int level, const std::string& lang) {
  try {
    tvo_api::GetErrorMessage(level, error, lang);
  } catch (const std::exception& e) {
    AXO_LOG(logger, ERROR, "No words for an error: %s", e.what());
  }
}

axo_xml::Xml ErrorReply(const Request& request, const axo_err::Error& error, int level) {
  AddWords(error, level, request.lang());
  const auto reply = error.xml();
  reply.GetRoot().SetProp("func", request.param("func")).SetProp("lang", request.lang());
  return reply;
}

std::string CookieHeaders(const Request& request, const axo_xml::XmlNode& cookie) {
  std::string line = cookie.GetProp("name") + "=" + cookie.Str() + "; path=/; HttpOnly; SameSite=Lax";
  if (const std::string age = cookie.GetProp("max-age"); !age.empty()) line += "; Max-Age=" + age;
  if (request.env("HTTPS") != "on") return "Set-Cookie: " + line + "\n";
  // A customer's site below the panel's domain can set the first one, too. Browsers take the second from the panel
  // alone, and the front server gives it precedence.
  return "Set-Cookie: " + line + "; Secure\nSet-Cookie: __Host-" + line + "; Secure\n";
}

std::string Write(const Request& request, const tvo_api::Authen& who, const axo_xml::Xml& reply) {
  const auto& format = request.format();
  std::ostringstream out;
  std::string location = request.isAdmin() ? std::string() : format.Location(request, who, reply);
  // The answer to long work is fetched from another address, from where "?func=..." would lead nowhere.
  if (location.starts_with('?')) location = request.env("SCRIPT_NAME") + location;
  if (!request.isAdmin()) {
    // Whoever chose it must not begin headers of his own, or a page, with a line end.
    str::inpl::Replace(location, "\r", "%0D");
    str::inpl::Replace(location, "\n", "%0A");
    if (!location.empty()) out << "HTTP/1.1 303 See Other\nLocation: " << location << "\n";
    out << "Content-Type: " << format.ContentType() << "\nCache-Control: no-store\n";
    out << "Content-Security-Policy: " << Policy << "\nX-Content-Type-Options: nosniff\n";
    out << "Cross-Origin-Opener-Policy: same-origin\n";  // nor does a page that opened it lead it elsewhere
    for (const auto& cookie : reply.GetNodes("/*/cookies/cookie")) out << CookieHeaders(request, cookie);
    out << "\n";
  }
  reply.RemoveNodes("/*/cookies");
  tvo_api::HideFrom(who, reply);
  if (location.empty()) format.Write(out, request, who, reply);
  return std::move(out).str();
}

}  // namespace

long MostRequests() {
  return std::clamp(str::Int(axo_cf::GetParam("ConnectionLimit")), 4l, 500l);
}

Answer Serve(Door door, Sender sender, std::string data, const Upload* upload) {
  Answer answer;
  const Running running;
  try {
    if (WasStopped()) {
      std::thread([&] { answer = Serve(door, sender, std::move(data), upload); }).join();
      return answer;
    }
    Request request(door, sender, std::move(data), upload);
    axo_xml::Xml reply;
    tvo_api::Authen who;
    try {
      request.Init();
      if (const std::string address = BareAddress(request); !address.empty())
        reply.GetRoot().AppendChild("ok", address).SetProp("type", "url");
      else
        reply = Run(request, who);
      if (!request.isAdmin() && IsDownload(reply, request.format().IsHtml())) answer = Download(reply);
    } catch (const axo_err::Error& error) {
      const axo_thread::NoFail whole;
      reply = ErrorReply(request, error, who.level());
    } catch (const axo_err::AssertError& fault) {
      AXO_LOG(logger, ERROR, "A fault in %s:%d: %s", fault.file(), fault.line(), fault.desc().c_str());
      reply = ErrorReply(request, axo_err::Error("internal"), who.level());
    } catch (const std::exception& e) {
      AXO_LOG(logger, ERROR, "A fault: %s", e.what());
      reply = ErrorReply(request, axo_err::Error("internal"), who.level());
    }
    const axo_thread::NoFail whole;  // whoever is stopped is told so, and what is done is reported
    if (answer.text.empty()) answer.text = Write(request, who, reply);
  } catch (...) {  // not even an error can be told, for lack of memory most likely
    const axo_thread::NoFail whole;
    AXO_LOG(logger, ERROR, "%s", "A request ends without an answer");
  }
  // What the end of the login left to be done.
  axo_job::Commit();
  return answer;
}

StringVector OtherThreads() {
  StringVector names;
  running_lock.Lock();
  for (const auto& [name, since] : running)
    if (name != ThreadName()) names.push_back(name);
  running_lock.Unlock();
  return names;
}

void Abort(int seconds) {
  any_stopped = true;
  const auto latest = Clock::now() - std::chrono::seconds(seconds);
  running_lock.Lock();
  for (const auto& [name, since] : running)
    if (since <= latest) axo_thread::FailIt(name);
  running_lock.Unlock();
}

const std::string& Busy(Door door) {
  // Made once: who floods the socket gets it many times.
  static const std::string error = [] {
    const axo_err::Error busy("unavailable", "busy");
    AddWords(busy, 0, tvo_api::GetDefaultLang());
    return busy.xml().Str();
  }();
  static const std::string page =
      "HTTP/1.1 503 Service Unavailable\nContent-Type: text/xml\nRetry-After: 1\n\n" + error;
  return door == Door::Public ? page : error;
}

}  // namespace core
