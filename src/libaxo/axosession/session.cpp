#include <libaxo/axolog.h>
#include <libaxo/axosession.h>
#include <libaxo/axostr.h>

#include <algorithm>

namespace axo_session {

namespace {

axo_log::Module logger("libaxo", "core");

const std::string Internal = "internal_";
const std::string Separator = ", ";

// Sent by old clients; any text still counts.
void WarnOther(const char* name, const std::string& value) {
  if (value != "ok")
    AXO_LOG(logger, WARNING, "%s param values other than 'ok' is deprecated. Got '%s' value", name, value.c_str());
}

}  // namespace

BaseSession::BaseSession() : current_(xml.GetRoot()), last_(current_) {}

BaseSession::~BaseSession() = default;

std::string BaseSession::Param(const std::string& name) const {
  auto param = params_.find(name);
  return param == params_.end() ? std::string() : param->second;
}

void BaseSession::SetParam(const std::string& name, const std::string& value) {
  params_[name] = value;
}

void BaseSession::DelParam(const std::string& name) {
  params_.erase(name);
}

void BaseSession::GetParams(StringVector& names) const {
  names.clear();
  for (const auto& param : params_)
    if (!param.first.starts_with(Internal)) names.push_back(param.first);
}

bool BaseSession::Has(const std::string& name) const {
  return params_.contains(name);
}

bool BaseSession::Checked(const std::string& name) const {
  return Param(name) == "on";
}

bool BaseSession::IsSubmitted() const {
  // The function then checks and stores nothing, so no hook may take it for saved.
  if (IsSetValues()) return false;
  const auto confirm = Param("sok");
  if (confirm.empty()) return false;
  WarnOther("sok", confirm);
  const auto back = Param("sback");
  if (back.empty()) return true;
  WarnOther("sback", back);
  return false;
}

bool BaseSession::IsGet() const {
  return !IsSetValues() && !IsSubmitted();
}

bool BaseSession::IsSetValues() const {
  return Has("sv_field");
}

uint32_t BaseSession::GetRecordLimit() {
  return NoRecordLimit;
}

std::string BaseSession::IParam(const std::string& name) const {
  return Param(Internal + name);
}

void BaseSession::SetIParam(const std::string& name, const std::string& value) {
  SetParam(Internal + name, value);
}

void BaseSession::DelIParam(const std::string& name) {
  DelParam(Internal + name);
}

bool BaseSession::IHas(const std::string& name) const {
  return Has(Internal + name);
}

axo_xml::XmlNode BaseSession::NewNode(const std::string& name) {
  return last_ = current_ = xml.GetRoot().AppendChild(name);
}

axo_xml::XmlNode BaseSession::NewNode(const std::string& name, const std::string& text) {
  return last_ = current_ = xml.GetRoot().AppendChild(name, text);
}

axo_xml::XmlNode BaseSession::GetNode(const std::string& name) {
  auto node = xml.GetRoot().FindNode(name);
  if (!node) return NewNode(name);
  return last_ = current_ = node;
}

axo_xml::XmlNode BaseSession::AddChildNode(const std::string& name, const std::string& text) {
  return last_ = current_.AppendChild(name, text);
}

void BaseSession::NodeProp(const std::string& name, const std::string& value) {
  last_.SetProp(name, value);
}

axo_xml::XmlNode BaseSession::NewSelect(const std::string& name) {
  return NewNode("slist").SetProp("name", name);
}

axo_xml::XmlNode BaseSession::NewElem() {
  if (rows_left_ == NoRecordLimit) rows_left_ = GetRecordLimit();
  if (rows_left_ == 0) throw RecordLimitExceeded();
  --rows_left_;
  return NewNode("elem");
}

void BaseSession::NewIndicator(const std::string& name, int64_t used, int64_t total) {
  AddChildNode(name + "_total", str::Str(total));
  AddChildNode(name + "_used", str::Str(used));
}

void BaseSession::Ok(int flags, const std::string& text) {
  static const char* const kinds[] = {nullptr, "list", "form", "top", "blank", "url"};

  auto root = xml.GetRoot();
  auto ok = root.FindNode("ok");
  if (!ok) ok = root.AppendChild("ok");
  if (flags & OkChild) ok.SetProp("child", "yes");
  if (flags & OkNotifyUp) ok.SetProp("notifyup", "yes");

  const size_t kind = flags & 0xF;
  if (!kind) return;
  if (!ok.GetProp("type").empty()) {
    AXO_LOG(logger, WARNING, "Ok already sent. New value %x '%s' will be ignored", flags, text.c_str());
    return;
  }
  if (kind < std::size(kinds)) ok.SetProp("type", kinds[kind]);
  ok.SetContent(text);
}

axo_xml::XmlNode BaseSession::SetCookie(const std::string& name, const std::string& value) {
  auto root = xml.GetRoot();
  auto cookies = root.FindNode("cookies");
  if (!cookies) cookies = root.AppendChild("cookies");
  return cookies.AppendChild("cookie", value).SetProp("name", name);
}

axo_xml::XmlNode BaseSession::Download(const std::string& type, const std::string& name, const std::string& data) {
  auto content = NewNode("content").SetProp("type", type);
  content.AppendChild("name", name);
  content.AppendChild("data", data);
  xml.GetRoot().SetProp("stylesheet", "file");
  return content;
}

void BaseSession::SendFile(const std::string& name, const std::string& data) {
  Download("data", name, data);
}

void BaseSession::SendFromBuffer(const std::string& name, const std::string& data) {
  SendFile(name, data);
}

void BaseSession::SendFromFile(const std::string& name, const std::string& path, bool autoremove, uint64_t inode) {
  auto content = Download("file", name, path);
  if (autoremove) content.AppendChild("autoremove");
  if (inode != NoInode) content.AppendChild("inode", std::to_string(inode));
}

std::string AppendElid(const std::string& list, const std::string& elid) {
  // An id that holds the separator has it doubled.
  return str::Append(list, str::Replace(elid, Separator, Separator + Separator), Separator);
}

std::string GetElid(std::string& list) {
  size_t place = 0;
  std::string elid = GetElid(list, place);
  list.erase(0, place);
  return elid;
}

std::string GetElid(const std::string& list, size_t& place) {
  const auto separates = [&](size_t at) { return list.compare(at, Separator.size(), Separator) == 0; };
  std::string elid;
  while (separates(place)) place += Separator.size();
  while (true) {
    const size_t end = std::min(list.find(Separator, place), list.size());
    elid.append(list, place, end - place);
    place = std::min(end + Separator.size(), list.size());
    if (!separates(place)) return elid;
    elid += Separator;
    place += Separator.size();
  }
}

}  // namespace axo_session
