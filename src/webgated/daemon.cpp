/*
 * Runs a libmicrohttpd server inside a loop that the caller drives, on connections handed over
 * through AddConnection. GetEvents gathers what the library and the services wait for; after the
 * wait, ProcessConnections lets the services act and then runs the library on the same sets.
 * Services are listed by weak pointers, so a finished one drops out on a later pass. A long
 * request is owned here as well, under a random key, until its deadline at the latest. For TLS the
 * constructor settles certificate, trust and priorities before the library starts.
 */
#include "daemon.h"

#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <sys/socket.h>
#include <unistd.h>

#include <limits>
#include <stdexcept>
#include <tuple>
#include <vector>

#include "connection.h"
#include "crowd.h"
#include "http.h"
#include "service.h"
#include "tls.h"

namespace {

axo_log::Module logger("main", "core");

constexpr int kPickUp = 15000;  // milliseconds for which the answer to a long request is kept
// For the head of a request, and twice a part of its body. The library clears all of it after each request.
constexpr size_t kConnectionMemory = 131072;

// What the library's default leaves on, but the makers of the protocol advise against by now.
constexpr char kRetired[] = ":-VERS-TLS1.0:-VERS-TLS1.1:-AES-128-CBC:-AES-256-CBC:-RSA";

MHD_Result HTTP_Main(void* daemon, MHD_Connection* connection, const char* url, const char* method, const char* version,
                     const char* upload, size_t* upload_size, void** context) {
  return static_cast<Daemon*>(daemon)->Run(connection, url, method, version, upload, upload_size, context);
}

// Its first argument is the binding, not the daemon as in HTTP_Main. The library hands over the
// path already decoded, so EscapePath has to encode it again before it can stand in a header.
MHD_Result HTTP_Redirect(void* binding, MHD_Connection* connection, const char* url, const char*, const char*,
                         const char*, size_t*, void**) {
  return Redirect(connection, "https://" + Host(connection, *static_cast<Binding*>(binding)) + EscapePath(url));
}

/// The options of a server, with the texts that they point to.
class Options {
 public:
  void Add(MHD_OPTION option, intptr_t value, const void* pointer = nullptr) {
    items_.push_back({option, value, const_cast<void*>(pointer)});
  }
  void Add(MHD_OPTION option, const std::string& text) {
    texts_.push_back(text);
    Add(option, 0, texts_.back().c_str());
  }
  MHD_OptionItem* End() {
    Add(MHD_OPTION_END, 0);
    return items_.data();
  }

 private:
  std::vector<MHD_OptionItem> items_;
  // A list, since its elements never move: the items point into these texts, and a vector that
  // grows would leave those pointers dangling.
  std::list<std::string> texts_;
};

// Null both without a list of names and with a library that can't choose by name; AddTls then
// gives the library one fixed certificate.
std::unique_ptr<Sni> MakeSni(const Binding& binding) {
  if (binding.sni.empty()) return nullptr;
  if (MHD_is_feature_supported(MHD_FEATURE_HTTPS_CERT_CALLBACK) != MHD_YES) {
    AXO_LOG(logger, WARNING, "%s", "No SNI support found");
    return nullptr;
  }
  AXO_LOG(logger, INFO, "Enable SNI. %d domains in list", static_cast<int>(binding.sni.size()));
  return std::make_unique<Sni>(binding);
}

void AddTls(Options& options, const Binding& binding, const Sni* sni) {
  const bool own = !binding.cert.empty() || !binding.certkey.empty();
  if (!own) CreateDefaultCert();
  std::string key = axo_file::Read(own ? binding.certkey : kDefaultKeyFile);
  std::string cert = axo_file::Read(own ? binding.cert : kDefaultCertFile);
  // One that was bought may stand behind its chain, or its key may want a password. Nobody would reach the panel then.
  if (!own && !FitTogether(cert, key)) {
    AXO_LOG(logger, ERROR,
            "'%s' must begin with the server's certificate, and '%s' hold its key without a password. Until then "
            "clients see a certificate of our own",
            kDefaultCertFile, kDefaultKeyFile);
    std::tie(cert, key) = MakeCert();
  }
  std::string trust;
  if (!binding.cacert.empty()) {
    trust = axo_file::Read(binding.cacert);
    options.Add(MHD_OPTION_HTTPS_MEM_TRUST, trust);
  }
  AXO_LOG(logger, INFO, "Key size %d, Certificate size %d, Trust cert size %d", static_cast<int>(key.size()),
          static_cast<int>(cert.size()), static_cast<int>(trust.size()));
  if (sni) {
    options.Add(MHD_OPTION_HTTPS_CERT_CALLBACK, 0, reinterpret_cast<const void*>(sni->callback()));
  } else {
    options.Add(MHD_OPTION_HTTPS_MEM_KEY, key);
    options.Add(MHD_OPTION_HTTPS_MEM_CERT, cert);
  }
  // Who wants old clients says so in his own words.
  options.Add(MHD_OPTION_HTTPS_PRIORITIES,
              binding.ssl_cipher == kDefaultCipher ? binding.ssl_cipher + kRetired : binding.ssl_cipher);
}

}  // namespace

Daemon::Daemon(const Binding& binding, bool tls) : binding_(binding), tls_(tls) {
  Options options;
  // No flag asks for a thread, so the library runs only when it is called, and its callbacks come
  // on the caller's thread. Suspending must be allowed because requests wait for back ends.
  unsigned flags = MHD_USE_NO_LISTEN_SOCKET | MHD_ALLOW_SUSPEND_RESUME;
  if (tls) {
    sni_ = MakeSni(binding);
    AddTls(options, binding, sni_.get());
    flags |= MHD_USE_TLS;
  }
  if (binding.ip.find(':') != std::string::npos) flags |= MHD_USE_IPv6;
  options.Add(MHD_OPTION_NOTIFY_COMPLETED, reinterpret_cast<intptr_t>(&ConnectionData::Free));
  options.Add(MHD_OPTION_NOTIFY_CONNECTION, reinterpret_cast<intptr_t>(&crowd::Notify));
  options.Add(MHD_OPTION_CONNECTION_TIMEOUT, binding.timeout);
  options.Add(MHD_OPTION_CONNECTION_MEMORY_LIMIT, kConnectionMemory);
  // Tells the library that the process itself ignores or handles SIGPIPE; if it did not, writing
  // to a connection that the client has closed could end the process.
  options.Add(MHD_OPTION_SIGPIPE_HANDLED_BY_APP, 1);

  const bool redirect = !tls && binding.redirect;
  // Handler and pointer are chosen by the same condition, as each handler casts the pointer back
  // to its own type.
  mhd_ = MHD_start_daemon(flags, static_cast<uint16_t>(binding.port), nullptr, nullptr,
                          redirect ? &HTTP_Redirect : &HTTP_Main,
                          redirect ? const_cast<Binding*>(&binding) : static_cast<void*>(this), MHD_OPTION_ARRAY,
                          options.End(), MHD_OPTION_END);
  if (!mhd_) throw std::runtime_error(std::string("Failed to start new daemon") + (tls ? " with ssl" : ""));
}

Daemon::~Daemon() {
  // The library must not be stopped while connections are suspended. The greatest possible time is
  // given as the present, so that no deadline still lies ahead.
  ForServices([](Service& service) { service.Resume(std::numeric_limits<long long>::max()); });
  MHD_stop_daemon(mhd_);
}

void Daemon::AddConnection(int fd) {
  sockaddr_storage peer{};
  socklen_t size = sizeof(peer);
  const auto address = reinterpret_cast<sockaddr*>(&peer);
  if (getpeername(fd, address, &size)) {
    AXO_LOG(logger, WARNING, "Bad connection. Failed to get peer name. errno = %d", errno);
    close(fd);
    return;
  }
  if (logger.Check(axo_log::EXTINFO)) {
    const axo_net::SockAddr from(address);
    logger.Write(axo_log::EXTINFO, "%p add connection %d form %s:%d", static_cast<void*>(this), fd, from.ip().c_str(),
                 from.port());
  }
  // It closes a socket that it refuses.
  if (MHD_add_connection(mhd_, fd, address, size) != MHD_YES)
    AXO_LOG(logger, WARNING, "Failed to add new connection. errno = %d", errno);
}

template <class Action>
void Daemon::ForServices(Action action) {
  // The lock keeps the service alive through the action, even if that drops the last other owner.
  // An expired entry is erased on the way; a service that failed stays listed until its owners let
  // it go.
  for (auto entry = services_.begin(); entry != services_.end();) {
    const auto service = entry->lock();
    if (!service) {
      entry = services_.erase(entry);
      continue;
    }
    try {
      action(*service);
    } catch (const std::exception& e) {
      // One request's trouble is not that of the others.
      AXO_LOG(logger, WARNING, "Error: %s. Drop request", e.what());
      service->Fail(HttpError("internal", MHD_HTTP_INTERNAL_SERVER_ERROR));
    }
    ++entry;
  }
}

void Daemon::GetEvents(Events& events) {
  int max = -1;
  if (MHD_get_fdset2(mhd_, &events.read, &events.write, &events.except, &max, Events::kCapacity) != MHD_YES)
    throw std::runtime_error("MHD_get_fdset failed");
  events.Raise(max);
  // MHD_NO means that the library needs no waking. Otherwise it gives milliseconds from now, and 0
  // lets Wait return at once.
  MHD_UNSIGNED_LONG_LONG timeout = 0;
  if (MHD_get_timeout(mhd_, &timeout) == MHD_YES)
    events.SetTimeout(Events::CurrentTime() + static_cast<long long>(timeout));

  ForServices([&events](Service& service) { service.DaemonGetEvents(events); });

  // An entry that is left shortens the wait, so that it is dropped soon after its deadline.
  // Dropping it may release the last owner of the service.
  std::erase_if(long_queries_, [&events](const auto& entry) {
    if (entry.second.deadline > Events::CurrentTime()) {
      events.SetTimeout(entry.second.deadline);
      return false;
    }
    AXO_DEBUG(logger, "Drop old request '%s'", entry.first.c_str());
    return true;
  });
}

void Daemon::ProcessConnections(const Events& events) {
  const long long now = Events::CurrentTime();
  // Services come first: a connection that they resume is then served by the library in the same
  // turn. The sets must be those that GetEvents filled and Wait has narrowed.
  ForServices([&](Service& service) {
    service.DaemonProcess(events);
    service.Resume(now);
  });
  if (MHD_run_from_select(mhd_, &events.read, &events.write, &events.except) != MHD_YES)
    throw std::runtime_error("MHD_run_from_select failed");
}

std::string Daemon::BackRequest(const std::shared_ptr<Service>& service) {
  std::string key;
  // A key that is already taken is refused by emplace, and the loop draws another. The deadline
  // lies on the grid of SameTime: with the clock at 12345 it is 27300, not 27345.
  do {
    key = str::hex::Encode(str::Random(16));
  } while (!long_queries_.emplace(key, LongQuery{Events::SameTime(kPickUp), service}).second);
  AXO_LOG(logger, EXTINFO, "Long request '%s' total %d", key.c_str(), static_cast<int>(long_queries_.size()));
  const std::string suffix = service->BackRequestSuffix();
  return "long/" + key + (suffix.empty() ? "" : "?" + suffix);
}
