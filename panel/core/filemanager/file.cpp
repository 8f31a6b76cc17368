#include <core/filemanager/avcheck.h>
#include <core/filemanager/place.h>
#include <fcntl.h>
#include <libaxo/axoclient.h>
#include <libaxo/axodate.h>
#include <libaxo/axohash.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action_kinds.h>
#include <unistd.h>

#include <climits>
#include <cstdio>

namespace filemanager {
namespace {

using axo_file::safe::File;
using axo_file::safe::Folder;
using tvo_api::Session;

constexpr size_t MaxText = 2 << 20;
constexpr size_t MostEntries = 10000;  // of a folder: a reply with a million would take gigabytes

/// The entry `elid` of the folder `plid`; never that folder itself.
Place Entry(const Session& ses, const std::string& elid) {
  if (CleanPath(elid) == "/") throw axo_err::Value("elid", elid);
  return Place::Require(ses, CleanPath(ses.Param("plid"), elid));
}

// ---- The list

void AddRow(Session& ses, const std::string& name, const char* type) {
  ses.NewElem();
  const auto cell = ses.AddChildNode("name", name);
  if (name.starts_with(", ")) cell.SetProp("orig", "./" + name);  // else ", b" is a list of chosen files, with only "b"
  ses.AddChildNode("type", type);
}

void AddEntry(Session& ses, const std::string& name, const axo_file::Info& info) {
  AddRow(ses, name, info.IsLink() ? "link" : info.IsDir() ? "dir" : "file");
  if (info.IsFile()) ses.AddChildNode("size", std::to_string(info.Size()));
  char mode[16];
  std::snprintf(mode, sizeof mode, "%03o", static_cast<unsigned>(info.GetAttrs().mode()));
  if (!info.IsLink()) ses.AddChildNode("mode", mode);
  ses.AddChildNode("time", axo_date::DateTime(info.Time()));
}

std::map<std::string, axo_file::Info> ReadFolder(const Place& place) {
  std::map<std::string, axo_file::Info> entries;
  const ActAs acting(place.account());
  for (auto dir = place.Open().GetDir(); entries.size() <= MostEntries && dir.Read();)
    if (const auto info = dir.Info(); !info.IsMissed()) entries.emplace(dir.name(), info);
  return entries;
}

// ---- Texts

/// Only what a page can hold comes back from the browser as it was.
bool IsText(std::string text) {
  size_t kept = 0;
  int sequence = 0, expected = 0;
  axo_xml::RemoveBadChars(text.data(), text.size(), kept, sequence, expected);
  return kept == text.size() && expected == 0;
}

/// It takes no right to write. A pipe would keep the request waiting.
std::string ReadText(const Folder& folder, const std::string& name) {
  const auto entry = folder.Info(name);
  if (!entry.IsMissed() && !entry.IsFile()) throw axo_err::Error("fileaxo", "not_text", name);
  const ResHandle file(openat(folder.fd(), name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  if (!file) throw axo_file::Fail("open_r", name);

  std::string text;
  char block[1 << 16];
  while (const ssize_t size = read(file, block, sizeof block)) {
    if (size < 0) throw axo_file::Fail("read", name);
    text.append(block, static_cast<size_t>(size));
    if (text.size() > MaxText) throw axo_err::Error("fileaxo", "too_large", name);
  }
  if (!IsText(text)) throw axo_err::Error("fileaxo", "not_text", name);
  return text;
}

/// A browser ends all lines with a carriage return. A file keeps the kind that its first line has.
std::string WithLineEndsOf(const std::string& old, const std::string& sent, const std::string& name) {
  std::string text = str::Replace(sent, "\r\n", "\n");
  if (const size_t end = old.find('\n'); end != std::string::npos && end > 0 && old[end - 1] == '\r')
    text = str::Replace(text, "\n", "\r\n");
  if (text.size() > MaxText) throw axo_err::Error("fileaxo", "too_large", name);
  return text;
}

/// By which the form knows again what it was opened with.
std::string Digest(const std::string& text) {
  return str::base64::Encode(axo_hash::Hash(axo_hash::htSha256).Update(text));
}

/// A file is written in place, so that it keeps its owner, its rights and its other names.
class RestoreText : public axo_job::SafeJob {
 public:
  RestoreText(File file, std::string text) : file_(std::move(file)), text_(std::move(text)) {}
  void onRollback() override { file_.Write(text_); }

 private:
  File file_;
  std::string text_;
};

// ---- Deleting

/// A folder is emptied only at the commit, when nobody hears of a failure any more.
void CheckDeletable(const Folder& parent, const std::string& name, int depth = 0) {
  if (const auto info = parent.Info(name); info.IsMissed() || !info.IsDir()) return;
  if (depth > 200) throw axo_file::Fail("delete", name);
  const Folder folder = parent.GetFolder(name);
  if (!folder) throw axo_file::Fail("delete", name);
  const bool writable = faccessat(folder.fd(), ".", W_OK | X_OK, AT_EACCESS) == 0;
  for (auto dir = folder.GetDir(); dir.Read();) {
    if (!writable) throw axo_file::Fail("delete", name);
    CheckDeletable(folder, dir.name(), depth + 1);
  }
}

class ActionFile : public tvo_api::StdListAction {
 public:
  ActionFile() : StdListAction("file", axo_access::AccessUser) {}

  bool CheckAccess(const tvo_api::Authen& who) const override { return HasFiles(who); }

  void List(Session& ses) const override {
    const std::string path =
        ses.Param("path").empty() ? CleanPath(ses.Param("plid"), ses.Param("elid")) : OwnPath(ses, ses.Param("path"));
    ses.NewNode("plid", path);
    ses.NewNode("plname", path);
    if (path == "/") ses.xml.RemoveNodes("//toolbtn[@name='back']");
    ShowAvReport(ses);

    if (const auto place = Place::Find(ses, path)) {
      const auto entries = ReadFolder(*place);
      size_t shown = 0;
      for (const auto& [name, info] : entries) {
        if (++shown > MostEntries) throw Session::RecordLimitExceeded();
        AddEntry(ses, name, info);
      }
      return;
    }
    const StringSet ways = WaysToHomes(ses, path);
    if (ways.empty() && path != "/") throw axo_err::Access("path", path);
    ses.xml.RemoveNodes("//toolbtn[@name='new' or @name='delete']");
    for (const auto& name : ways) AddRow(ses, name, "dir");
  }

  void Get(Session& ses, const std::string& elid) const override {
    if (elid.empty()) return;
    const Place file = Entry(ses, elid);
    ses.xml.RemoveNodes("/doc/metadata/form/field[@name='name']");
    ses.NewNode("highlight_content", ses.Param("highlight_content"));
    if (ses.Has("file_text")) {
      // After a refusal what was typed comes back by itself, also when the file has gone. Whoever was told that it has
      // changed may write over that.
      if (ses.Param("internal_error").find("object=\"changed\"") != std::string::npos)
        ses.xml.RemoveNodes("/doc/metadata/form/field/input[@name='file_digest']");
      return;
    }
    const ActAs acting(file.account());
    const std::string text = ReadText(file.OpenParent(), file.name());
    ses.NewNode("file_text", text);
    ses.NewNode("file_digest", Digest(text));
  }

  void New(Session& ses) const override {
    const std::string name = ses.Param("name");
    if (name.find('/') != std::string::npos || name.size() > NAME_MAX || name == ".." || CleanPath(name) == "/")
      throw axo_err::Value("name", name);
    const Place file = Entry(ses, name);
    const std::string text = WithLineEndsOf("", ses.Param("file_text"), name);
    ChangeAs(file.account(), [&] {
      const Folder folder = file.OpenParent();
      if (!folder.Info(name).IsMissed()) throw axo_err::Exists("file", name);
      axo_file::Attrs attrs(0644);
      // What root makes in a user's folder is that user's.
      if (file.account().uid == 0) attrs = axo_file::Attrs(0644, folder.Info().Owner(), folder.Info().Group());
      new axo_job::safe::CreateFile(folder, name, text, attrs);
    });
  }

  void Set(Session& ses, const std::string& elid) const override {
    const Place place = Entry(ses, elid);
    if (!ses.Has("file_text")) return;
    ChangeAs(place.account(), [&] {
      const Folder folder = place.OpenParent();
      const std::string old = ReadText(folder, place.name());
      const std::string text = WithLineEndsOf(old, ses.Param("file_text"), place.name());
      const std::string opened = ses.Param("file_digest");
      if (!opened.empty() && opened != Digest(old) && text != old)
        throw axo_err::Error("fileaxo", "changed", place.name());
      const File file = folder.GetFile(place.name());
      if (!file) throw axo_file::Fail("open_w", place.name());
      new RestoreText(file, old);
      file.Write(text);
    });
  }

  void Del(Session& ses, const std::string& elid) const override {
    const Place entry = Entry(ses, elid);
    ChangeAs(entry.account(), [&] {
      const Folder folder = entry.OpenParent();
      if (folder.Info(entry.name()).IsMissed()) throw axo_file::Fail("stat", elid);
      CheckDeletable(folder, entry.name());
      new axo_job::safe::RemoveFile(folder, entry.name());
    });
  }
};

/// Hooks on it tell who is asking.
struct ActionAuthInfo : tvo_api::ConstAction {
  ActionAuthInfo() : ConstAction("file.authinfo", axo_access::AccessUser) {}
  void Execute(Session&) const override {}
};

TVO_MODULE(filemanager, "tvodb") {
  // A site's settings hold its passwords. Where the rest of them is known, a digest tells these, too.
  for (const char* param : {"file_text", "file_digest"}) axo_client::ParamHide(param);
  new ActionFile;
  new ActionAuthInfo;
  MakeAvCheck();
}

}  // namespace
}  // namespace filemanager
