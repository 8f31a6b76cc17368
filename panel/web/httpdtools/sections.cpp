/*
 * Reads the bracketed sections of an Apache file into data sets and gives the text for new ones.
 * Section::Parse keeps the opening tag as the first field, offers each further line to the nested
 * sets and then to the plain fields, and passes over the rest with Skip. Host and its Redirect
 * override the steps where their lines or keys differ.
 */
#include <libaxo/axolog.h>
#include <tvoapi/stdconfig.h>
#include <web/httpdtools/conf.h>

namespace apache {
namespace {

axo_log::Module logger("web", "panvera");

constexpr std::string_view SslMark = " ssl";

const char* UserDirective(bool itk) {
  return itk ? "AssignUserID" : "SuexecUserGroup";
}

/// Goes on to the first word of the next line; the section must have one.
void NextLine(Cf& cf, const std::string& tag) {
  if (!cf.Next()) throw axo_err::Error("web", "open_section", tag);
  if (tag == "VirtualHost") AXO_DEBUG(logger, "Parse virtualhost, token = '%s'", cf.token().c_str());
  if (tag == "FilesMatch") AXO_DEBUG(logger, "Parse FilesMatch, token = '%s'", cf.token().c_str());
}

/// Passes the current line, or the whole section that it opens: a DocumentRoot in there is not the host's.
void Skip(Cf& cf, const std::string& tag) {
  // An ordinary line leaves the depth at 0 and ends the loop at once. A Location with an If inside
  // counts 1, 2, 1, 0 and ends with its closing tag.
  for (int depth = 0;; NextLine(cf, tag)) {
    if (cf.token().starts_with('<')) depth += cf.token().starts_with("</") ? -1 : 1;
    cf.SkipLine();
    if (depth <= 0) return;
  }
}

/// The length of the argument at the start of a text. Between quotes it may have blanks.
size_t ArgumentLength(std::string_view text) {
  // For "/old page" /new the blank is sought from the closing quote at 10 on, which gives 11;
  // without a closing quote the first blank ends the argument.
  const size_t closed = text.starts_with('"') ? text.find('"', 1) : text.npos;
  return std::min(text.find_first_of(" \t", closed == text.npos ? 0 : closed), text.size());
}

}  // namespace

bool Section::Parse(Cf& cf) const {
  if (!cf.Is("<" + tag_) || !cf.Rest(">")) return false;
  cf.CacheField(*fields()[0]);
  cf.SkipLine();
  for (NextLine(cf, tag_); !cf.Is("</" + tag_); NextLine(cf, tag_))
    if (!cf.ParseSlaves() && !cf.CacheLine()) Skip(cf, tag_);
  // The reader now stands on the closing tag, so what is added later goes in before it.
  cf.SetInsertPos();
  return true;
}

std::string Section::NewRecordTemplate() const {
  return indent_ + "<" + tag_ + " __" + fields()[0]->name() + "__>\n" + indent_ + "</" + tag_ + ">\n";
}

Directory::Directory()
    : Section("Directory", nullptr), AssignUserID(this, UserDirective(axo_cf::FindOption("ApacheITK"))) {}

Host::Host() : Section("VirtualHost", nullptr), AssignUserID(this, UserDirective(tvopriv_apache_conf::ApacheITK)) {}

std::string Host::NewRecordTemplate() const {
  return "<VirtualHost __bind_list__>\n\tServerName __ServerName__\n</VirtualHost>\n";
}

std::string Host::KeyVal(const RecordPtr& record) const {
  return record.Get(ServerName.index()).append(record.Get(SSLEngine.index()) == "on" ? SslMark : "");
}

// Leaves the new record unposted, so that the caller can set the addresses before it calls Post.
bool Host::Create(const std::string& key) {
  if (Find(key)) return false;
  New();
  ServerName.Set(str::CGetWord(key));
  if (key.ends_with(SslMark)) SSLEngine.Set("on");
  return true;
}

void Host::dsSetEnvIf::Set(const std::string& variable, const std::string& condition, const std::string& value) {
  if (!Find(variable + " " + condition)) AppendRecord(variable);
  cond.Set(condition);
  val.Set(value);
  Post();
}

bool Host::dsRedirect::Create(const std::string& key) {
  if (Find(key)) return false;
  New();
  path.Set(key);
  return true;
}

bool Host::dsRedirect::Parse(Cf& cf) const {
  const bool is_pattern = cf.Is("RedirectMatch");
  if (!is_pattern && !cf.Is("Redirect")) return false;
  cf.CacheMissing(status, " ");
  cf.Rest();
  const std::string_view line = cf.token();
  size_t at = 0;
  const auto take = [&](const dd::Field& field) {
    const size_t length = ArgumentLength(line.substr(at));
    cf.CacheField(field, at, length);
    at = std::min(line.find_first_not_of(" \t", at + length), line.size());
  };
  // The status is optional, and what tells it from a path is the missing slash: 301 and gone are
  // taken as a status, /short is not.
  if (line.substr(0, ArgumentLength(line)).find('/') == line.npos) take(status);
  const bool is_path = !is_pattern || line.substr(at).starts_with("\"^\\Q/");
  take(path);
  if (!is_path) cf.CacheMissing(path, " ");
  if (at < line.size()) {
    cf.CacheField(url, at, line.size() - at);
  } else {
    cf.CacheMissing(url, " ");
  }
  return true;
}

}  // namespace apache
