/*
 * Drives a headless Chromium inside a test system through its DevTools protocol. The constructor
 * starts the process, connects two pipes and attaches to a fresh page; after that, what the tests
 * do becomes scripts or input commands sent by Impl::Call. Call waits for the answer with its own
 * number and hands other messages to Note, which collects page errors. Steps that lead to another
 * page mark the old one first and then wait in WaitForPage.
 */
#include "kit/browser.h"

#include <fcntl.h>
#include <json/json.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <stdexcept>

namespace testkit {
namespace {

constexpr int kPatience = 120;  // seconds

Json::Value Object(std::initializer_list<std::pair<const char*, Json::Value>> members) {
  Json::Value object(Json::objectValue);
  for (const auto& [name, value] : members) object[name] = value;
  return object;
}

std::string Write(const Json::Value& value) {
  Json::StreamWriterBuilder compact;
  compact["indentation"] = "";
  return Json::writeString(compact, value);
}

// Gathers 6 bits per digit and writes a byte whenever 8 are there. For "TW" that is 19 << 6 | 22 =
// 1238 with 12 bits; 1238 >> 4 = 77 gives "M", and 4 bits wait for the next digit.
std::string Decode(const std::string& base64) {
  std::string result;
  unsigned bits = 0;
  int count = 0;
  const std::string digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  for (const char c : base64) {
    const size_t digit = digits.find(c);
    // Stops at the padding or any other foreign character.
    if (digit == std::string::npos) break;
    bits = bits << 6 | static_cast<unsigned>(digit);
    if ((count += 6) < 8) continue;
    count -= 8;
    // Bits already used remain above the new byte, and the cast drops them.
    result += static_cast<char>(bits >> count);
  }
  return result;
}

/// It would be asked in vain. When memory runs out, the kernel ends a page's process before all others.
class DeadPage : public std::logic_error {
  using std::logic_error::logic_error;
};

}  // namespace

// Commands and answers go through two pipes, each as one line of JSON with a zero byte behind it.
struct Browser::Impl {
  pid_t pid = -1;
  int to = -1, from = -1;
  int last_id = 0;
  // What was read beyond the end of a message stays in received for the next call of Next.
  std::string page, session, received, errors;

  Json::Value Call(const std::string& method, const Json::Value& params = Json::objectValue) {
    Json::Value request = Object({{"id", ++last_id}, {"method", method}, {"params", params}});
    // Before the page is attached, commands go to the browser as a whole, afterwards to that
    // page's session.
    if (!session.empty()) request["sessionId"] = session;
    // JSON writes control characters as escapes, so a zero byte can't occur within the text and
    // marks its end reliably.
    const std::string text = Write(request) + '\0';
    // A pipe may take only part of a long command, so the rest is sent in further rounds.
    for (size_t sent = 0; sent < text.size();) {
      const ssize_t count = write(to, text.data() + sent, text.size() - sent);
      if (count <= 0) throw std::runtime_error("the browser is gone");
      sent += static_cast<size_t>(count);
    }
    while (true) {
      const Json::Value message = Next();
      // Events carry no id, so they differ from last_id and are noted while the answer is still on
      // its way.
      if (message["id"] != last_id) {
        Note(message);
      } else if (message.isMember("error")) {
        throw std::runtime_error(method + ": " + Write(message["error"]));
      } else {
        return message["result"];
      }
    }
  }

  Json::Value Next() {
    size_t end;
    // One read may bring half a message or several, so the buffer is searched before waiting for
    // more.
    while ((end = received.find('\0')) == std::string::npos) {
      pollfd ready{from, POLLIN, 0};
      // The limit holds for each silence, not for the whole message: every piece that arrives
      // starts it again.
      if (poll(&ready, 1, kPatience * 1000) <= 0) throw std::runtime_error("the browser doesn't answer");
      char buffer[65536];
      const ssize_t count = read(from, buffer, sizeof buffer);
      if (count <= 0) throw std::runtime_error("the browser has ended");
      received.append(buffer, static_cast<size_t>(count));
    }
    Json::Value message;
    Json::CharReaderBuilder builder;
    const std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
    reader->parse(received.data(), received.data() + end, &message, nullptr);
    received.erase(0, end + 1);
    return message;
  }

  void Note(const Json::Value& message) {
    const std::string method = message["method"].asString();
    const Json::Value& params = message["params"];
    if (method == "Runtime.exceptionThrown") errors += Write(params["exceptionDetails"]) + "\n";
    // Only the page under test counts. DeadPage is no runtime_error, so WaitForPage doesn't catch
    // it and the test ends at once instead of waiting in vain.
    if (method == "Target.targetCrashed" && params["targetId"] == page)
      throw DeadPage("the page's process has died: " + Write(params));
    if (method == "Log.entryAdded" && params["entry"]["level"] == "error") errors += Write(params["entry"]) + "\n";
  }

  std::string Eval(const std::string& script) {
    // The value itself comes back, not a handle to it. A script should end in a plain value, as an
    // object or array can't be read as a string.
    const auto result = Call("Runtime.evaluate", Object({{"expression", script}, {"returnByValue", true}}));
    if (result.isMember("exceptionDetails"))
      throw std::runtime_error(script + ": " + Write(result["exceptionDetails"]));
    return result["result"]["value"].asString();
  }

  // The old page is marked: when the mark is gone and all is loaded, the next one is there. Not so the one
  // with which the front server tells a slow request to come back.
  void WaitForPage() {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(kPatience);
    while (std::chrono::steady_clock::now() < end) {
      try {
        if (Eval("String(!window.oldPage && document.readyState === 'complete' && "
                 "![...document.scripts].some(one => one.text.startsWith('window.location.href')))") == "true")
          return;
      } catch (const std::runtime_error&) {  // between two pages there is none to ask
      }
      usleep(10000);
    }
    throw std::runtime_error("no next page came: " + Eval("document.body.innerText"));
  }
};

Browser::Browser(const System& system) : impl_(new Impl) {
  int to[2], from[2];
  // Close-on-exec keeps these ends out of programs started later. If a second browser held a copy
  // of the writing end, closing it in the destructor wouldn't end the first one.
  if (pipe2(to, O_CLOEXEC) || pipe2(from, O_CLOEXEC)) throw std::runtime_error("no pipe");
  const std::string target = std::to_string(system.Pid());
  impl_->pid = fork();
  if (!impl_->pid) {
    const int null = open("/dev/null", O_RDWR);
    for (const int fd : {0, 1, 2}) dup2(null, fd);
    // Through numbers that can't be in each other's way.
    const int in = fcntl(to[0], F_DUPFD, 10), out = fcntl(from[1], F_DUPFD, 10);
    // With --remote-debugging-pipe the browser reads commands from descriptor 3 and writes answers
    // to 4. Copies made by dup2 don't have the close-on-exec flag, so they survive the exec.
    dup2(in, 3);
    dup2(out, 4);
    // Enters the namespaces, control group and root directory of the system's process first, so
    // the browser sees that system's network and files.
    execlp("nsenter", "nsenter", "-t", target.c_str(), "-m", "-n", "-p", "-u", "-i", "-C", "-r", "chromium",
           "--headless", "--no-sandbox", "--disable-gpu", "--disable-dev-shm-usage", "--hide-scrollbars",
           "--ignore-certificate-errors", "--user-data-dir=/tmp/chromium", "--remote-debugging-pipe", "about:blank",
           nullptr);
    // Reached only if exec fails. It leaves without running the exit handlers inherited from the
    // test program.
    _exit(127);
  }
  // The parent must give up the child's ends. With from[1] still open here, read would never
  // report that the browser has ended.
  close(to[0]);
  close(from[1]);
  impl_->to = to[1];
  impl_->from = from[0];
  impl_->Call("Target.setDiscoverTargets", Object({{"discover", true}}));
  impl_->page = impl_->Call("Target.createTarget", Object({{"url", "about:blank"}}))["targetId"].asString();
  impl_->session =
      impl_->Call("Target.attachToTarget", Object({{"targetId", impl_->page}, {"flatten", true}}))["sessionId"]
          .asString();
  // These need the session set above, since they switch on the page's own events, from which Note
  // gathers the errors.
  impl_->Call("Runtime.enable");
  impl_->Call("Log.enable");
}

Browser::~Browser() {
  // It ends by itself then. The next one would be handed over to it while it still runs, as both have the same folder.
  close(impl_->to);
  close(impl_->from);
  // Waits 10 ms at a time. After 3000 rounds, about 30 seconds, the process is killed, and the
  // loop goes on until it has been reaped.
  for (int waits = 0; !waitpid(impl_->pid, nullptr, WNOHANG); usleep(10000))
    if (++waits == 3000) kill(impl_->pid, SIGKILL);
  delete impl_;
}

// A JSON string is also a JavaScript literal, so quotes and backslashes in selectors and texts
// can't break the script.
std::string Browser::Js(const std::string& text) {
  return Write(text);
}

std::string Browser::Eval(const std::string& script) {
  return impl_->Eval(script);
}

std::string Browser::Errors() {
  // The empty script makes a round trip, in which events that arrive ahead of its answer are added
  // to the errors.
  impl_->Eval("''");
  return impl_->errors;
}

void Browser::Open(const std::string& url) {
  // Errors are counted from here for the new page. The mark has to be set before navigating, as it
  // must vanish with the old window.
  impl_->errors.clear();
  impl_->Eval("window.oldPage = true; ''");
  impl_->Call("Page.navigate", Object({{"url", url}}));
  impl_->WaitForPage();
}

void Browser::Type(const std::string& place, const std::string& text) {
  Await(place);
  // Setting a value by script raises no events, so those that the page may listen for are sent by
  // hand. The braces keep the constant local, so the script can run again on the same page.
  Eval("{ const field = document.querySelector(" + Js(place) + "); field.value = " + Js(text) +
       "; for (const name of ['input', 'change']) field.dispatchEvent(new Event(name, {bubbles: true})); ''; }");
}

void Browser::Tick(const std::string& place) {
  Await(place);
  Eval("document.querySelector(" + Js(place) + ").click(); ''");
}

void Browser::Enter(const std::string& place, const std::string& text) {
  // Selecting the old content lets the inserted text replace it. There is no Await here, so the
  // field must already be present.
  Eval("{ window.oldPage = true; const field = document.querySelector(" + Js(place) +
       "); field.focus(); field.select(); ''; }");
  impl_->Call("Input.insertText", Object({{"text", text}}));
  // Goes in as keyboard input and not as a script event, so the browser does what it does for a
  // real Enter, such as submitting the form.
  impl_->Call("Input.dispatchKeyEvent",
              Object({{"type", "keyDown"}, {"key", "Enter"}, {"windowsVirtualKeyCode", 13}, {"text", "\r"}}));
  impl_->WaitForPage();
}

void Browser::Press(const std::string& place) {
  // If the click opens a dialog, its main button is pressed as well; without one, the ?. does
  // nothing. A new page must follow, or WaitForPage throws in the end.
  Eval("window.oldPage = true; document.querySelector(" + Js(place) +
       ").click(); document.querySelector('dialog[open] .main')?.click(); ''");
  impl_->WaitForPage();
}

void Browser::Await(const std::string& place) {
  // 120 * 20 = 2400 tries, 50 ms apart, make up the 120 seconds.
  for (int tries = kPatience * 20; !Has(place); usleep(50000))
    if (!tries--) throw std::runtime_error("there is no " + place + ": " + Text("body"));
}

std::string Browser::Text(const std::string& place) {
  // A missing element gives an empty text instead of a script error, so Await can use this for its
  // message.
  return Eval("(document.querySelector(" + Js(place) + ") || {innerText: ''}).innerText");
}

void Browser::Picture(const std::string& path, int width, int height) {
  // The size must be set before the picture is taken. With a scale factor of 1, a point of the
  // page is one pixel.
  impl_->Call("Emulation.setDeviceMetricsOverride",
              Object({{"width", width}, {"height", height}, {"deviceScaleFactor", 1}, {"mobile", false}}));
  WriteFile(path, Decode(impl_->Call("Page.captureScreenshot")["data"].asString()));
}

}  // namespace testkit
