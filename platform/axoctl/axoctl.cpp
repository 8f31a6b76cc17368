// sbin/axoctl calls a function of a panel on this machine, for root and his scripts:
//
//   axoctl -m panvera user
//   axoctl -m panvera -o xml user.edit elid=bob
//   axoctl -m panvera user.edit sok=ok name=bob passwd=@ <password.txt
//
// "name=@" takes the value from standard input, so that no other process can read it.
#include <launcher/tvomain.h>
#include <libaxo/axoclient.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <iostream>
#include <iterator>
#include <vector>

namespace {

const char Usage[] =
    "usage: axoctl -m panvera [-o text|xml|json] FUNCTION [NAME=VALUE...]\n"
    "       NAME=@ reads the value from standard input\n"
    "A page's function stands in its address behind \"func=\". Such as:\n"
    "       axoctl -m panvera user\n"
    "       axoctl -m panvera user.edit elid=bob\n";

struct Call {
  std::string manager = "core";
  std::string output = "text";
  std::string func;
  StringMap params;
};

/// Lines of a script or a file that was written on Windows end with "\r\n". Nobody could log in with such a password.
void DropEnd(std::string& value, const std::string& end) {
  if (str::EndsWith(value, end)) value.pop_back();
}

bool Parse(int argc, char** argv, Call& call) {
  for (int i = 1; i < argc; ++i) {
    const std::string word = argv[i];
    if ((word == "-m" || word == "-o") && i + 1 < argc) {
      (word == "-m" ? call.manager : call.output) = argv[++i];
    } else if (call.func.empty() && !str::StartsWith(word, "-")) {
      call.func = word;
    } else if (const auto mark = word.find('='); mark != std::string::npos && mark > 0 && !call.func.empty()) {
      std::string value = word.substr(mark + 1);
      DropEnd(value, "\r");
      if (value == "@") {
        value.assign(std::istreambuf_iterator<char>(std::cin), {});
        DropEnd(value, "\n");
        DropEnd(value, "\r");
      }
      call.params[word.substr(0, mark)] = value;
    } else {
      return false;
    }
  }
  return !call.func.empty() && (call.output == "text" || call.output == "xml" || call.output == "json");
}

// What the panel answers, byte for byte.
std::string Raw(const Call& call) {
  std::string query = "func=" + str::url::Encode(call.func);
  for (const auto& [name, value] : call.params) query += "&" + str::url::Encode(name) + "=" + str::url::Encode(value);
  if (!call.params.contains("out")) query += "&out=" + call.output;
  return axo_client::Connect(call.manager, true)->Ask(query, "axoctl");
}

size_t Width(const std::string& text) {
  return str::utf8::len(text);
}

std::string OneLine(const axo_xml::XmlNode& node) {
  std::string text;
  for (auto part = node.FirstChild(); part; part = part.Next())
    if (part.IsNode()) str::inpl::Append(text, part.Name() + "=" + OneLine(part), " ");
  return text.empty() ? str::Replace(node.Str(), "\n", " ") : text;
}

// Rows in columns, as wide as their longest value.
void PrintRows(const axo_xml::XPath& rows) {
  StringVector columns;
  std::vector<StringMap> table;
  for (const auto& row : rows) {
    auto& cells = table.emplace_back();
    for (auto cell = row.FirstChild(); cell; cell = cell.Next()) {
      if (!cell.IsNode()) continue;
      if (std::find(columns.begin(), columns.end(), cell.Name()) == columns.end()) columns.push_back(cell.Name());
      cells[cell.Name()] = OneLine(cell);
    }
  }
  std::map<std::string, size_t> widths;
  for (const auto& column : columns) {
    size_t& width = widths[column] = column.size();
    for (auto& cells : table) width = std::max(width, Width(cells[column]));
  }
  const auto print = [&](auto value) {
    std::string line;
    for (const auto& column : columns) {
      const std::string text = value(column);
      line += text + std::string(widths[column] - Width(text) + 2, ' ');
    }
    line.erase(line.find_last_not_of(' ') + 1);
    std::printf("%s\n", line.c_str());
  };
  print([](const std::string& column) { return column; });
  for (auto& cells : table) print([&](const std::string& column) { return cells[column]; });
}

void PrintValues(const axo_xml::XmlNode& root) {
  for (auto node = root.FirstChild(); node; node = node.Next()) {
    if (!node.IsNode() || node.Name() == "elem" || node.Name() == "slist" || node.Name() == "tlist") continue;
    StringList attributes;
    node.AllProps(attributes);
    std::string text = OneLine(node);
    for (const auto& name : attributes) str::inpl::Append(text, name + "=" + node.GetProp(name), " ");
    if (node.Name() == "ok" && text.empty()) continue;
    std::printf("%s: %s\n", node.Name().c_str(), text.c_str());
  }
}

// The panel has words for its errors, also where it has asked another one, but can't tell why it doesn't answer.
std::string Words(const std::string& manager, const axo_err::Error& error) {
  const bool elsewhere = error.value().starts_with("https://") || error.object() == "peer_key";
  if (elsewhere || (error.type() != "client" && error.type() != "xml")) return error.what();
  const std::string panel = "The panel \"" + manager + "\" ";
  if (error.object() == "locked") return panel + "is locked: tmp/" + manager + ".lock or tmp/core.lock is there.";
  if (error.object() == "open") return panel + "doesn't start. Its log tells why: var/" + manager + ".log";
  return panel + "ended before it had answered.";
}

}  // namespace

extern "C" int tvomain(int argc, char** argv) {
  Call call;
  if (!Parse(argc, argv, call)) {
    std::fputs(Usage, stderr);
    return 2;
  }
  // A script whose variable is empty means a customer, and would change what is root's: his jobs, or all PHP settings.
  if (const auto as = call.params.find("su"); as != call.params.end() && as->second.empty()) {
    std::fputs("\"su\" names nobody. To act as root, leave it out.\n", stderr);
    return 2;
  }
  // It would go on trying to start the panel for half a minute, and then say that this one is broken.
  if (access(".", W_OK) != 0) {
    // As the kernel makes it after an error of the disk.
    std::fputs(errno == EROFS ? "The disk is read-only. \"dmesg\" tells why.\n"
                              : "Only root can do this: put \"sudo\" before the command.\n",
               stderr);
    return 1;
  }
  axo_log::Init("axoctl", axo_log::WARNING);
  try {
    if (call.output != "text") {
      const std::string answer = Raw(call);
      if (answer.empty()) throw axo_err::Error("client", "read");  // the panel was killed
      std::printf("%s\n", answer.c_str());
      // A program that reads the answer should also learn from the exit status that it is an error.
      // One that is too busy to read the request answers in XML whatever was asked for.
      const bool failed = answer.find("<error ") != std::string::npos ||
                          (call.output == "json" && answer.find("\"error\":") != std::string::npos);
      return failed ? 1 : 0;
    }
    const auto answer =
        axo_client::Local(call.manager, "axoctl").Query("func=" + str::url::Encode(call.func), call.params);
    if (const auto rows = answer.elems()) PrintRows(rows);
    PrintValues(answer.xml.GetRoot());
    return answer.xml.GetNode("/doc/warning/error") ? 1 : 0;  // of several rows, some have failed
  } catch (const axo_err::Error& error) {
    std::fprintf(stderr, "%s\n", Words(call.manager, error).c_str());
    return 1;
  }
}
