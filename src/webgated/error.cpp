// Answers that tell of an error.
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>

#include <map>

#include "http.h"

namespace {

axo_log::Module logger("main", "core");

/// The page from which the request came: "https://host/panvera?func=..." is "panvera".
std::string PanelPath(MHD_Connection* connection) {
  std::string address = str::CGetWord(Header(connection, "Referer"), '?');
  // Each GetWord cuts its word off `address`: first the scheme, which leaves "host/panvera", then
  // the host, which leaves "panvera". Without a Referer the result is empty.
  str::GetWord(address, "//");
  str::GetWord(address, '/');
  return address;
}

/// The language that the user has chosen in that panel.
std::string CookieLanguage(MHD_Connection* connection) {
  const std::string panel = PanelPath(connection);
  auto cookies = str::Split<StringList>(Header(connection, "Cookie"), ";");
  for (std::string& value : cookies) {
    const std::string name = str::GetWord(value, '=');
    // From panel "panvera" only the cookie "panveralang5" counts. Without a referring panel the
    // first that ends in "lang5" has to do.
    if (panel.empty() ? name.ends_with("lang5") : name == panel + "lang5") return str::RGetWord(value, ':');
  }
  return {};
}

/// Languages by their weight.
std::map<double, std::string> Languages(MHD_Connection* connection) {
  // A choice made in the panel replaces the browser's list altogether.
  std::string wanted = CookieLanguage(connection);
  if (wanted.empty()) wanted = Header(connection, "Accept-Language");
  std::map<double, std::string> result;
  auto items = str::Split<StringList>(wanted, ",");
  for (std::string& weight : items) {
    const std::string tag = str::Trim(str::GetWord(weight, ';'));
    str::inpl::Trim(weight);
    // "de;q=0.8" gives 0.8, and "en" without a weight counts 1. If "=" is absent, find gives npos
    // and npos + 1 is 0, so the whole text is read as the number.
    result[weight.empty() ? 1 : str::Double(str::Trim(weight.substr(weight.find('=') + 1)))] = tag;
  }
  return result;
}

}  // namespace

std::string GetLocalizedError(MHD_Connection* connection, const std::string& word) {
  StringList names;
  const auto languages = Languages(connection);
  // The map ascends by weight, so it is read from its end to try the most wanted language first.
  for (auto language = languages.rbegin(); language != languages.rend(); ++language) {
    std::string tag = language->second;
    // The tag comes from the visitor and goes into a path, so one that is no plain file name is
    // passed over.
    if (test::FileName(tag)) names.push_back(word + "_" + tag + ".html");
  }
  names.push_back(word + ".html");

  std::string tried;
  for (const auto& name : names) {
    // The installation's own pages go before ours.
    for (const char* folder : {"etc/webgated_errpage", "etc/defaults/webgated_errpage"}) {
      const std::string path = axo_file::ConcatPath(folder, name);
      if (axo_file::Exists(path)) return axo_file::Read(path);
      tried += "\n" + path;
    }
  }
  return "No one of the error page files was found." + tried;
}

MHD_Result QueueError(MHD_Connection* connection, bool close, int status, const std::string& word) {
  // Who has gone is no error: an idle terminal asks anew twice a minute.
  if (const sockaddr* client = ClientAddress(connection); client && word != "gone")
    AXO_LOG(logger, ERROR, "Error [%s]: %s (%d)", axo_net::SockAddr(client).ip().c_str(), word.c_str(), status);
  // The word goes into the JSON and into a file name unescaped, so callers must pass plain words
  // such as "length".
  const Response response =
      MakeResponse(WantsJson(connection) ? R"({ "error": { "type": "webgated", "code": ")" + word + R"(" } })"
                                         : GetLocalizedError(connection, word));
  if (!response) return MHD_NO;
  if (close || Finish) AddHeader(response, "Connection", "close");
  MHD_queue_response(connection, static_cast<unsigned>(status), response.get());
  return MHD_YES;
}
