#include <libaxo/axoemail/message.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <algorithm>
#include <cstring>
#include <memory>

namespace axo_email {

namespace {

const char Utf8[] = "utf-8";
constexpr size_t MaxWord = 44;  // bytes, so that an encoded word stays within the 75 characters that it may have

Mailbox Plain(const std::string& name, const std::string& address) {
  return {OneLine(name), OneLine(address)};
}

std::optional<Mailbox> ParseMailbox(const std::string& text) {
  size_t at = 0;
  mailimf_mailbox* parsed = nullptr;
  if (mailimf_mailbox_parse(text.data(), text.size(), &at, &parsed) != MAILIMF_NO_ERROR) return {};
  const std::unique_ptr<mailimf_mailbox, decltype(&mailimf_mailbox_free)> owner(parsed, mailimf_mailbox_free);
  return Read(*parsed);
}

bool AddParsed(std::vector<Address>& list, const std::string& text) {
  size_t at = 0;
  mailimf_address* parsed = nullptr;
  if (mailimf_address_parse(text.data(), text.size(), &at, &parsed) != MAILIMF_NO_ERROR) return false;
  const std::unique_ptr<mailimf_address, decltype(&mailimf_address_free)> owner(parsed, mailimf_address_free);
  list.push_back(Read(*parsed));
  return true;
}

void MustAdd(std::vector<Address>& list, const std::string& text) {
  if (!AddParsed(list, text)) throw Fail("mailimf_address_list_add_parse", text);
}

template <class List>
Message::Texts Show(const List& list, bool address_only) {
  Message::Texts texts;
  for (const auto& entry : list) {
    if constexpr (requires { entry.group; })
      if (entry.group) continue;
    const bool bare = address_only || entry.name.empty();
    const auto text = bare ? entry.address : entry.name + " <" + entry.address + ">";
    if (!text.empty()) texts.push_back(text);
  }
  return texts;
}

// The library's own copies, which go with what they are put into.

char* Copy(const std::string& text) {
  return strdup(text.c_str());
}

mailimf_mailbox* Make(const Mailbox& mailbox) {
  return mailimf_mailbox_new(mailbox.name.empty() ? nullptr : Copy(mailbox.name), Copy(mailbox.address));
}

mailimf_mailbox_list* Make(const std::vector<Mailbox>& list) {
  if (list.empty()) return nullptr;
  const auto made = mailimf_mailbox_list_new_empty();
  for (const auto& mailbox : list) mailimf_mailbox_list_add(made, Make(mailbox));
  return made;
}

mailimf_address_list* Make(const std::vector<Address>& list) {
  if (list.empty()) return nullptr;
  const auto made = mailimf_address_list_new_empty();
  for (const auto& address : list) {
    const auto group = address.group ? mailimf_group_new(Copy(address.name), Make(*address.group)) : nullptr;
    mailimf_address_list_add(made, group
                                       ? mailimf_address_new(MAILIMF_ADDRESS_GROUP, nullptr, group)
                                       : mailimf_address_new(MAILIMF_ADDRESS_MAILBOX, Make(Mailbox(address)), nullptr));
  }
  return made;
}

clist* Make(const Message::Texts& texts) {
  if (texts.empty()) return nullptr;
  const auto made = clist_new();
  for (const auto& text : texts) clist_append(made, Copy(text));
  return made;
}

mailmime* Make(const Part& part) {
  const auto fields = part.name.empty() ? mailmime_fields_new_encoding(MAILMIME_MECHANISM_BASE64)
                                        : mailmime_fields_new_filename(MAILMIME_DISPOSITION_TYPE_ATTACHMENT,
                                                                       Copy(part.name), MAILMIME_MECHANISM_BASE64);
  const auto made = mailmime_new_empty(mailmime_content_new_with_str(part.type.c_str()), fields);
  mailmime_set_body_text(made, const_cast<char*>(part.data.data()), part.data.size());
  return made;
}

std::string TypeInUtf8(const std::string& type) {
  const std::unique_ptr<mailmime_content, decltype(&mailmime_content_free)> content(
      mailmime_content_new_with_str(type.c_str()), mailmime_content_free);
  if (!content) throw axo_err::Value("content_type", type);
  return TypeText(*content) + "; charset=\"" + Utf8 + "\"";
}

}  // namespace

Fail::Fail(const std::string& object, const std::string& value) : Error("email", object, value) {
  set_report();
}

std::string MakeValidSubject(const std::string& text) {
  const auto inside = [&text](size_t at) { return at < text.size() && (text[at] & 0xC0) == 0x80; };
  std::string result;
  for (size_t at = 0; at < text.size();) {
    size_t end = std::min(at + MaxWord, text.size());
    while (end > at + 1 && inside(end)) --end;
    const auto word = "=?utf-8?B?" + str::base64::Encode(text.substr(at, end - at)) + "?=";
    str::inpl::Append(result, word, end == text.size() ? "  " : " ");
    at = end;
  }
  return result;
}

Message::Message() : impl_(std::make_shared<Implementation>()) {}

Message::Message(const std::string& text) : Message() {
  impl_->Read(text);
}

Message& Message::SetFrom(const std::string& address) {
  impl_->from.clear();
  return AddFrom(address);
}

Message& Message::SetFrom(const std::string& name, const std::string& address) {
  impl_->from = {Plain(name, address)};
  return *this;
}

Message& Message::AddFrom(const std::string& address) {
  if (const auto mailbox = ParseMailbox(address)) impl_->from.push_back(*mailbox);
  return *this;
}

Message& Message::SetSender(const std::string& address) {
  impl_->sender = ParseMailbox(address);
  return *this;
}

Message& Message::SetSender(const std::string& name, const std::string& address) {
  impl_->sender = Plain(name, address);
  return *this;
}

Message& Message::SetTo(const std::string& address) {
  impl_->to.clear();
  return AddTo(address);
}

Message& Message::SetTo(const std::string& name, const std::string& address) {
  impl_->to = {{Plain(name, address), {}}};
  return *this;
}

Message& Message::AddTo(const std::string& address) {
  MustAdd(impl_->to, address);
  return *this;
}

Message& Message::SetReplyTo(const std::string& address) {
  impl_->reply_to.clear();
  return AddReplyTo(address);
}

Message& Message::AddReplyTo(const std::string& address) {
  AddParsed(impl_->reply_to, address);
  return *this;
}

Message& Message::SetCc(const std::string& address) {
  impl_->cc.clear();
  return AddCc(address);
}

Message& Message::AddCc(const std::string& address) {
  AddParsed(impl_->cc, address);
  return *this;
}

Message& Message::SetBcc(const std::string& address) {
  impl_->bcc.clear();
  return AddBcc(address);
}

Message& Message::AddBcc(const std::string& address) {
  AddParsed(impl_->bcc, address);
  return *this;
}

Message& Message::SetInReplyTo(const Texts& ids) {
  impl_->in_reply_to.clear();
  for (const auto& id : ids) AddInReplyTo(id);
  return *this;
}

Message& Message::AddInReplyTo(const std::string& id) {
  impl_->in_reply_to.push_back(OneLine(id));
  return *this;
}

Message& Message::SetReferences(const Texts& ids) {
  impl_->references.clear();
  for (const auto& id : ids) AddReferences(id);
  return *this;
}

Message& Message::AddReferences(const std::string& id) {
  impl_->references.push_back(OneLine(id));
  return *this;
}

Message& Message::SetMessageId(const std::string& id) {
  impl_->id = OneLine(id);
  return *this;
}

Message& Message::SetSubject(const std::string& text) {
  impl_->subject = MakeValidSubject(text);
  return *this;
}

Message& Message::AddOptional(const std::string& name, const std::string& value) {
  impl_->optional[OneLine(name)] = OneLine(value);
  return *this;
}

Message& Message::AddTextMsg(const std::string& text, const std::string& type) {
  impl_->parts.push_back({TypeInUtf8(type), Utf8, "", text, ""});
  return *this;
}

Message& Message::AddFileMsg(const std::string& path, const std::string& type, const std::string& name) {
  impl_->parts.push_back({TypeInUtf8(type), Utf8, OneLine(name.empty() ? axo_file::Name(path) : name), "", path});
  return *this;
}

Message::Texts Message::From(bool address_only) const {
  return Show(impl_->from, address_only);
}

Message::Texts Message::To(bool address_only) const {
  return Show(impl_->to, address_only);
}

Message::Texts Message::ReplyTo(bool address_only) const {
  return Show(impl_->reply_to, address_only);
}

Message::Texts Message::Cc(bool address_only) const {
  return Show(impl_->cc, address_only);
}

Message::Texts Message::Bcc(bool address_only) const {
  return Show(impl_->bcc, address_only);
}

std::string Message::Sender() const {
  const auto& sender = impl_->sender;
  return sender ? str::Append(sender->name, "<" + sender->address + ">", " ") : "";
}

std::string Message::Subject() const {
  return Decode(impl_->subject);
}

std::string Message::MessageId() const {
  return impl_->id;
}

Message::Texts Message::InReplyTo() const {
  return impl_->in_reply_to;
}

Message::Texts Message::References() const {
  return impl_->references;
}

StringMap Message::Optional() const {
  return impl_->optional;
}

std::string Message::Optional(const std::string& name) const {
  const auto field = impl_->optional.find(name);
  return field == impl_->optional.end() ? "" : field->second;
}

std::string Message::Str() const {
  auto parts = impl_->parts;  // stays until the text is written
  for (auto& part : parts)
    if (!part.path.empty()) part.data = axo_file::Read(part.path);
  if (impl_->id.empty()) {
    const std::unique_ptr<char, decltype(&free)> id(mailimf_get_message_id(), free);
    impl_->id = id.get();
  }

  // No Bcc: nobody may learn of those.
  const auto fields = mailimf_fields_new_with_data_all(
      nullptr, Make(impl_->from), impl_->sender ? Make(*impl_->sender) : nullptr, Make(impl_->reply_to),
      Make(impl_->to), Make(impl_->cc), nullptr, Copy(impl_->id), Make(impl_->in_reply_to), Make(impl_->references),
      Copy(impl_->subject));
  for (const auto& [name, value] : impl_->optional)
    mailimf_fields_add(fields, mailimf_field_new_custom(Copy(name), Copy(value)));

  const std::unique_ptr<mailmime, decltype(&mailmime_free)> message(mailmime_new_message_data(nullptr), mailmime_free);
  for (const auto& part : parts) mailmime_smart_add_part(message.get(), Make(part));
  mailmime_set_imf_fields(message.get(), fields);

  const std::unique_ptr<MMAPString, decltype(&mmap_string_free)> text(mmap_string_new(""), mmap_string_free);
  int column = 0;
  if (mailmime_write_mem(text.get(), &column, message.get()) != MAILIMF_NO_ERROR) throw Fail("write", impl_->id);
  return {text->str, text->len};
}

}  // namespace axo_email
