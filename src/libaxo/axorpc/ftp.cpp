#include <libaxo/axofile.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoprofiler.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axorpc_ftp.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>
#include <libaxo/axothread_state.h>
#include <limits.h>
#include <linux/filter.h>
#include <sys/socket.h>

#include <algorithm>
#include <iterator>
#include <ostream>

namespace axo_rpc {

namespace {

std::string Folder(const std::string& url) {
  return url.ends_with("/") ? url : url + "/";
}

// Names go into commands as they are. One with a line end would bring a command of its own.
void CheckName(const std::string& path) {
  const bool bad = path.size() > PATH_MAX || path.find("%00") != std::string::npos ||
                   std::ranges::any_of(path, [](unsigned char c) { return c < ' ' || c == 127; });
  if (bad) throw axo_err::Error("invalid_url");
}

// What an address would read as something else: "a%41" as "aA", and of "a?b" only "a".
std::string Escape(const std::string& path) {
  return str::Replace(path, {{"#", "%23"}, {" ", "%20"}, {"%", "%25"}, {";", "%3B"}, {"?", "%3F"}});
}

// In active mode a port is opened for each file, and the first to come there has it. Every program on this machine sees
// that port, so nothing from here gets in, unless the server itself is here.
curl_socket_t OpenPort(void* server, curlsocktype purpose, curl_sockaddr* address) {
  const curl_socket_t handle = OpenSocket(nullptr, purpose, address);
  const axo_net::SockAddr place(&address->addr);
  auto& asked = *static_cast<std::string*>(server);
  if (place.port()) {
    asked = place.ip();
  } else if (place.ip() != asked) {
    constexpr unsigned interface = SKF_AD_OFF + SKF_AD_IFINDEX, loopback = 1;
    sock_filter code[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, interface),
                          BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, loopback, 0, 1), BPF_STMT(BPF_RET | BPF_K, 0),
                          BPF_STMT(BPF_RET | BPF_K, ~0U)};
    const sock_fprog filter{std::size(code), code};
    setsockopt(handle, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter);
  }
  return handle;
}

}  // namespace

struct Ftp::Data {
  /// Addresses of paths below the folder where the login leads, and below the base.
  std::string FromLogin(const std::string& path) const;
  std::string Url(const std::string& path) const;
  std::string FolderUrl(const std::string& path) const;
  void Begin(const std::string& url);
  CURLcode Send(std::initializer_list<std::string> commands);
  static void Must(CURLcode code, const std::string& url) {
    if (code != CURLE_OK) Refuse(code, url);
  }
  [[noreturn]] static void Refuse(CURLcode code, const std::string& url);
  void Get(const std::string& url, std::ostream& out);
  CURLcode Remove(const std::string& path, const char* command);
  bool HasAll(const std::string& url);
  void DropHalf(const std::string& path);

  std::string server;  // with its scheme
  std::string base;    // as it stands in the address
  std::string user, password;
  int port = 0;
  size_t timeout;
  bool encrypt = false;
  mode_t mode = Passive;
  long patience = 0;    // seconds for a whole request; 0 means no limit
  std::string address;  // of the server
  Transfer transfer;
};

Ftp::Ftp(const std::string& url, const std::string& user, const std::string& password, size_t timeout)
    : data_(std::make_shared<Data>()) {
  data_->user = user.empty() ? "anonymous" : user;
  data_->password = password;
  data_->timeout = timeout;

  std::string rest = url;
  auto scheme = url.find("://") == std::string::npos ? "ftp" : str::GetWord(rest, "://");
  if (scheme == "ftps") {
    data_->encrypt = true;
    scheme = "ftp";
  }
  auto host = str::GetWord(rest, '/');
  data_->base = str::Replace(axo_file::GoodPath("/" + rest), {{"#", "%23"}, {" ", "%20"}});
  const size_t colon = host.find(host.starts_with("[") ? "]:" : ":");
  if (colon != std::string::npos) {
    const size_t end = host.find(':', colon);
    data_->port = static_cast<int>(str::Int(host.substr(end + 1)));
    host.resize(end);
  }
  data_->server = scheme + "://" + host;
}

void Ftp::SetMode(mode_t mode) {
  data_->mode = mode;
}

std::string Ftp::Data::FromLogin(const std::string& path) const {
  CheckName(path);
  return server + Escape(path);
}

std::string Ftp::Data::Url(const std::string& path) const {
  CheckName(axo_file::ConcatPath(base, path));
  return server + axo_file::ConcatPath(base, Escape(path));
}

std::string Ftp::Data::FolderUrl(const std::string& path) const {
  return Folder(Url(path));
}

void Ftp::Data::Begin(const std::string& url) {
  transfer.Reset();
  transfer.Set(CURLOPT_URL, url);
  transfer.Set(CURLOPT_PROTOCOLS_STR, "ftp");
  transfer.Set(CURLOPT_USERNAME, user);
  transfer.Set(CURLOPT_PASSWORD, password);
  transfer.Set(CURLOPT_FTP_USE_EPSV, 0L);
  transfer.Set(CURLOPT_OPENSOCKETFUNCTION, OpenPort);
  transfer.Set(CURLOPT_OPENSOCKETDATA, &address);
  transfer.Set(CURLOPT_CONNECTTIMEOUT, static_cast<long>(timeout));
  transfer.Set(CURLOPT_TIMEOUT, patience);
  transfer.Set(CURLOPT_ACCEPTTIMEOUT_MS, static_cast<long>(timeout * 1000));
  if (port) transfer.Set(CURLOPT_PORT, long{port});
  if (encrypt) {
    transfer.Set(CURLOPT_USE_SSL, long{CURLUSESSL_ALL});
    // Servers want each file's connection to resume the session of the first one, which libcurl can't do in TLS 1.3.
    transfer.Set(CURLOPT_SSLVERSION, long{CURL_SSLVERSION_MAX_TLSv1_2});
  }
  // libcurl 7.88 sends files in clear over connections that the server makes, whatever was agreed on.
  if (mode == Active && !encrypt) transfer.Set(CURLOPT_FTPPORT, "-");
}

void Ftp::Data::Refuse(CURLcode code, const std::string& url) {
  throw Fail("query", curl_easy_strerror(code)).add_param("url", WithoutSecrets(url));
}

// Steps into the folder of the address and sends the commands, up to the first one that is refused.
CURLcode Ftp::Data::Send(std::initializer_list<std::string> commands) {
  Owner<curl_slist, curl_slist_free_all> list;
  for (const auto& command : commands) list.reset(curl_slist_append(list.release(), command.c_str()));
  transfer.Set(CURLOPT_NOBODY, 1L);
  transfer.Set(CURLOPT_POSTQUOTE, list.get());
  const CURLcode result = transfer.Perform();
  transfer.Set(CURLOPT_POSTQUOTE, nullptr);
  transfer.Rethrow();
  return result;
}

void Ftp::Data::Get(const std::string& url, std::ostream& out) {
  Begin(url);
  transfer.OnData([&out](const char* data, size_t size) {
    axo_thread::SetStateC("curl_write");
    return out.write(data, static_cast<std::streamsize>(size)).good();
  });
  const CURLcode result = transfer.Perform();
  transfer.Rethrow();
  Must(result, url);
}

void Ftp::Get(const std::string& remote, const std::string& local) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const axo_profiler::Task task("rpc");
  const auto url = data_->Url(remote);
  axo_stream::OutStream file(local, std::ios_base::trunc);
  if (!file.IsOpen()) Data::Refuse(CURLE_WRITE_ERROR, url);
  try {
    data_->Get(url, file);
    file.Close();
    if (!file.good()) Data::Refuse(CURLE_WRITE_ERROR, url);
  } catch (...) {
    axo_file::RemoveFile(local);
    throw;
  }
}

void Ftp::Get(const std::string& remote, std::ostream& out) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const axo_profiler::Task task("rpc");
  data_->Get(data_->Url(remote), out);
}

bool Ftp::Put(const std::string& local, const std::string& remote) {
  axo_stream::InStream file(local);
  if (!file.IsOpen()) Data::Refuse(CURLE_READ_ERROR, data_->Url(remote));
  return Put(file, remote);
}

bool Ftp::Put(std::istream& in, const std::string& remote) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const axo_profiler::Task task("rpc");
  const auto url = data_->Url(remote);
  data_->Begin(url);
  auto& transfer = data_->transfer;
  transfer.ReadFrom(in);
  // Another server can be making the same ones.
  transfer.Set(CURLOPT_FTP_CREATE_MISSING_DIRS, long{CURLFTP_CREATE_DIR_RETRY});
  const CURLcode result = transfer.Perform();
  const auto caught = transfer.Caught();
  if (result == CURLE_OK && data_->HasAll(url)) return true;
  if (transfer.HasRead()) data_->DropHalf(remote);
  if (caught) std::rethrow_exception(caught);
  if (result != CURLE_OK && result != CURLE_SEND_ERROR) Data::Refuse(result, url);
  return false;
}

void Ftp::Rename(const std::string& path, const std::string& name) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const axo_profiler::Task task("rpc");
  const auto [folder, old] = axo_file::SplitPath(axo_file::ConcatPath("/", path));
  const auto url = data_->Url(axo_file::ConcatPath(folder, name));
  const auto rename = [&, &folder = folder, &old = old] {
    data_->Begin(data_->FolderUrl(folder));
    return data_->Send({"RNFR " + old, "RNTO " + name});
  };
  CURLcode result = rename();
  if (result == CURLE_QUOTE_ERROR) {
    // Some servers replace nothing.
    StringList names;
    List(folder, names);
    const bool has_old = std::find(names.begin(), names.end(), old) != names.end();
    data_->Begin(data_->FolderUrl(folder));
    // Others rename nothing, and what would go then has no successor.
    if (!has_old || data_->Send({"RNFR " + old}) != CURLE_OK) Data::Refuse(result, url);
    data_->Remove(axo_file::ConcatPath(folder, name), "DELE ");
    result = rename();
  }
  Data::Must(result, url);
}

void Ftp::MkPath(const std::string& path) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const axo_profiler::Task task("rpc");
  const auto full = axo_file::ConcatPath("/", path);
  data_->FromLogin(full);  // refuses what cannot be a name
  const auto [parent, name] = axo_file::SplitPath(full);
  data_->Begin(Folder(data_->FromLogin(parent)));
  if (!name.empty()) data_->Send({"MKD " + name});
}

void Ftp::List(StringList& list) {
  List("", list);
}

void Ftp::List(const std::string& path, StringList& list) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const axo_profiler::Task task("rpc");
  list.clear();
  const auto url = data_->FolderUrl(path);
  data_->Begin(url);
  std::string line;
  size_t size = 0;
  auto& transfer = data_->transfer;
  transfer.Set(CURLOPT_DIRLISTONLY, 1L);
  transfer.OnData([&](const char* data, size_t count) {
    for (const char* end = data + count; data < end; ++data) {
      const char* const line_end = std::find(data, end, '\n');
      line.append(data, line_end);
      if (line.size() > PATH_MAX) return false;
      if ((data = line_end) == end) break;
      list.push_back(axo_file::Name(std::exchange(line, {})));
    }
    return (size += count) <= LongestListing && list.size() <= MostNames;
  });
  const CURLcode result = transfer.Perform();
  transfer.Rethrow();
  Data::Must(result, url);
}

CURLcode Ftp::Data::Remove(const std::string& path, const char* command) {
  const auto [parent, name] = axo_file::SplitPath(axo_file::ConcatPath("/", path));
  Begin(FolderUrl(parent));
  return Send({command + name});
}

// Some servers hear only at the closing of a file that their own disk, or another server's, has no room for all of it,
// and don't tell. Not all know a file's size.
bool Ftp::Data::HasAll(const std::string& url) {
  curl_off_t sent = 0, stored = -1;
  curl_easy_getinfo(transfer.get(), CURLINFO_SIZE_UPLOAD_T, &sent);
  Begin(url);
  transfer.Set(CURLOPT_NOBODY, 1L);
  transfer.OnData([](const char*, size_t) { return true; });  // the size once more, as a header line
  if (transfer.Perform() == CURLE_OK)
    curl_easy_getinfo(transfer.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &stored);
  transfer.Rethrow();
  return stored < 0 || stored == sent;
}

// What the server has of an upload that broke off.
void Ftp::Data::DropHalf(const std::string& path) {
  const axo_thread::NoFail undisturbed;
  patience = 30;
  Remove(path, "DELE ");
  patience = 0;
}

void Ftp::Delete(const std::string& path) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const axo_profiler::Task task("rpc");
  size_t steps = MostNames;  // a server may also invent folders in folders
  Delete(path, steps);
}

void Ftp::Delete(const std::string& path, size_t& steps) {
  const auto [folder, name] = axo_file::SplitPath(axo_file::ConcatPath("/", path));
  data_->Url(path);
  if (name.empty()) throw axo_err::Error("invalid_url");
  // A link to a folder must go as a link: looking for a folder first would empty the other one.
  auto result = data_->Remove(path, "DELE ");
  if (result == CURLE_OK) return;
  data_->Begin(data_->FolderUrl(path));
  if (data_->Send({}) == CURLE_OK) {
    StringList names;
    List(path, names);
    // The way to each of them leads through all folders above it.
    const size_t needed = names.size() * static_cast<size_t>(std::ranges::count(path, '/') + 1);
    if (needed > steps) Data::Refuse(CURLE_WRITE_ERROR, data_->FolderUrl(path));
    steps -= needed;
    for (const auto& entry : names)
      if (!entry.empty() && entry != "." && entry != "..") Delete(axo_file::ConcatPath(path, entry), steps);
    result = data_->Remove(path, "RMD ");
  }
  Data::Must(result, data_->FolderUrl(folder) + path);
}

void Ftp::RmDir(const std::string& path) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const axo_profiler::Task task("rpc");
  const auto url = data_->Url(path);
  if (axo_file::Name(axo_file::GoodPath(path)).empty()) throw axo_err::Error("invalid_url");
  Data::Must(data_->Remove(path, "RMD "), url);
}

}  // namespace axo_rpc
