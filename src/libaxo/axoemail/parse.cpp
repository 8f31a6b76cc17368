/*
 * Turns the raw text of a mail into the fields and parts of Message::Implementation, and gives the
 * texts and files among them back to callers. Read makes a Head, which separates the parsed header
 * from the body after it. Walk then goes down through the body: it cuts a multipart with Split,
 * hands an enclosed message back to Read, and stores what holds no further parts through Content.
 * One depth count runs through this mutual recursion and bounds it. A Head and the pieces of Split
 * are views into the first text, which has to live until Read returns; the stored parts are
 * copies.
 */
#include <libaxo/axoemail/message.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>

#include <algorithm>
#include <memory>
#include <string_view>

namespace axo_email {

axo_log::Module logger("gateway", "core");

namespace {

const char Utf8[] = "utf-8";
constexpr int MaxDepth = 100;  // of parts in parts: nobody nests them so, but to harm
// A header with 9'999 opening brackets is still parsed, one with 10'000 yields no fields at all.
constexpr int MaxComments = 10'000;

Message::Texts Ids(const clist* list) {
  Message::Texts ids;
  for (const char* id : Items<char>(list)) ids.push_back(Text(id));
  return ids;
}

// A field without addresses leaves the list as an earlier field filled it, while one that has some
// replaces the list.
void Take(std::vector<Address>& to, const mailimf_address_list* list) {
  const auto addresses = Items<mailimf_address>(list ? list->ad_list : nullptr);
  if (addresses.empty()) return;
  to.clear();
  for (const auto* address : addresses) to.push_back(Read(*address));
}

std::vector<Mailbox> Mailboxes(const mailimf_mailbox_list* list) {
  std::vector<Mailbox> mailboxes;
  for (const auto* mailbox : Items<mailimf_mailbox>(list ? list->mb_list : nullptr))
    mailboxes.push_back(Read(*mailbox));
  return mailboxes;
}

// Known kinds come out in lower case however the sender wrote them, so Walk and GetEmailMsgList
// can compare with "multipart/" and "text/" directly.
const char* Word(const mailmime_type& type) {
  if (type.tp_type == MAILMIME_TYPE_COMPOSITE_TYPE) {
    const auto& composite = *type.tp_data.tp_composite_type;
    switch (composite.ct_type) {
      case MAILMIME_COMPOSITE_TYPE_MESSAGE:
        return "message";
      case MAILMIME_COMPOSITE_TYPE_MULTIPART:
        return "multipart";
      default:
        return composite.ct_token;
    }
  }
  const auto& discrete = *type.tp_data.tp_discrete_type;
  switch (discrete.dt_type) {
    case MAILMIME_DISCRETE_TYPE_TEXT:
      return "text";
    case MAILMIME_DISCRETE_TYPE_IMAGE:
      return "image";
    case MAILMIME_DISCRETE_TYPE_AUDIO:
      return "audio";
    case MAILMIME_DISCRETE_TYPE_VIDEO:
      return "video";
    case MAILMIME_DISCRETE_TYPE_APPLICATION:
      return "application";
    default:
      return discrete.dt_extension;
  }
}

}  // namespace

std::string TypeText(const mailmime_content& content) {
  auto text = Text(Word(*content.ct_type)) + "/" + Text(content.ct_subtype);
  for (const auto* parameter : Items<mailmime_parameter>(content.ct_parameters))
    text += "; " + Text(parameter->pa_name) + "=\"" + Text(parameter->pa_value) + "\"";
  return text;
}

// The header of a message or of a part of one, and what follows it.
struct Head {
  // The text has to outlive the Head, as body points into it.
  explicit Head(std::string_view text) {
    size_t at = 0;
    mailimf_fields* parsed = nullptr;
    // The library calls itself for every nested comment.
    const auto header = text.substr(0, std::min(text.find("\r\n\r\n"), text.find("\n\n")));
    // When this is skipped, fields stays null and at stays 0, so the whole text ends up in body as
    // plain text.
    if (std::ranges::count(header, '(') < MaxComments) mailimf_fields_parse(text.data(), text.size(), &at, &parsed);
    fields.reset(parsed);
    mailmime_fields* parsed_mime = nullptr;
    if (fields) mailmime_fields_parse(parsed, &parsed_mime);
    mime.reset(parsed_mime);
    // The last content type wins. It belongs to mime, or to plain if none was found, so content
    // itself is not freed.
    for (const auto* field : Items<mailmime_field>(mime ? mime->fld_list : nullptr))
      if (field->fld_type == MAILMIME_FIELD_TYPE) content = field->fld_data.fld_content;
    if (!content) {
      plain.reset(mailmime_get_content_text());
      content = plain.get();
    }
    body = text.substr(at);
    // Drops the empty line after the header. The last comparison counts as 1 or 0, so a body that
    // starts without a line end stays whole.
    body.remove_prefix(body.starts_with("\r\n") ? 2 : body.starts_with("\n"));
  }

  std::unique_ptr<mailimf_fields, decltype(&mailimf_fields_free)> fields{nullptr, mailimf_fields_free};
  std::unique_ptr<mailmime_fields, decltype(&mailmime_fields_free)> mime{nullptr, mailmime_fields_free};
  std::unique_ptr<mailmime_content, decltype(&mailmime_content_free)> plain{nullptr, mailmime_content_free};
  mailmime_content* content = nullptr;
  std::string_view body;
};

namespace {

// What stands between the lines of a boundary. The last part may lack its own.
std::vector<std::string_view> Split(std::string_view body, const std::string& boundary) {
  const auto mark = "--" + boundary;
  std::vector<std::string_view> parts;
  size_t begin = std::string_view::npos;
  for (size_t at = 0; (at = body.find(mark, at)) != std::string_view::npos; at += mark.size()) {
    const auto rest = body.substr(at + mark.size());
    const bool last = rest.starts_with("--");
    // A mark counts at the start of a line and before white space or "--". With the boundary "b
    // 1", the line "--b 10" has a 0 after the mark and stays inside its part.
    if ((at > 0 && body[at - 1] != '\n') || (!last && rest.find_first_of(" \t\r\n") != 0)) continue;
    if (begin != std::string_view::npos) {
      // The line end before a boundary belongs to the boundary. One goes, whether "\r\n" or "\n";
      // blank lines before it remain data.
      auto part = body.substr(begin, at - begin);
      for (const char end : {'\n', '\r'})
        if (part.ends_with(end)) part.remove_suffix(1);
      parts.push_back(part);
    }
    if (last) return parts;
    // Without a further line end find gives npos, and adding 1 would wrap to 0 and start the part
    // at the top of the body. The min makes it begin at the end instead, as an empty part.
    begin = std::min(body.find('\n', at), body.size() - 1) + 1;
  }
  if (begin != std::string_view::npos) parts.push_back(body.substr(begin));
  return parts;
}

// Undoes the transfer encoding, taking the bytes as they stand if the part names none. A body that
// can't be decoded becomes empty, but its part is still stored.
std::string Content(const Head& head) {
  const int encoding = head.mime ? mailmime_transfer_encoding_get(head.mime.get()) : MAILMIME_MECHANISM_8BIT;
  size_t at = 0, size = 0;
  char* decoded = nullptr;
  if (mailmime_part_parse(head.body.data(), head.body.size(), &at, encoding, &decoded, &size) != MAILIMF_NO_ERROR)
    return "";
  const std::unique_ptr<char, decltype(&mailmime_decoded_part_free)> owner(decoded, mailmime_decoded_part_free);
  return {decoded, size};
}

// An unknown character set or bytes that don't fit it give an empty text instead of an error, so
// one bad part doesn't cost the caller the others.
std::string Convert(const Part& part) {
  if (part.charset == Utf8) return part.data;
  try {
    return str::Conv(part.charset, Utf8).Convert(part.data);
  } catch (const axo_err::Error&) {
    return "";
  }
}

}  // namespace

std::string OneLine(std::string text) {
  std::ranges::replace_if(
      text, [](char c) { return c == '\r' || c == '\n' || c == '\0'; }, ' ');
  return text;
}

Mailbox Read(const mailimf_mailbox& mailbox) {
  return {OneLine(Text(mailbox.mb_display_name)), OneLine(Text(mailbox.mb_addr_spec))};
}

Address Read(const mailimf_address& address) {
  // An unset group marks a single mailbox; a group without members has an empty vector instead.
  if (address.ad_type == MAILIMF_ADDRESS_MAILBOX) return {Read(*address.ad_data.ad_mailbox), {}};
  const auto& group = *address.ad_data.ad_group;
  return {{Text(group.grp_display_name), ""}, Mailboxes(group.grp_mb_list)};
}

std::string Decode(const std::string& text) {
  size_t at = 0;
  char* decoded = nullptr;
  // The first Utf8 is for text outside encoded words, the second is what the result shall be in.
  mailmime_encoded_phrase_parse(Utf8, text.data(), text.size(), &at, Utf8, &decoded);
  const std::unique_ptr<char, decltype(&free)> owner(decoded, free);
  return decoded ? decoded : text;
}

// At depth 0 all fields count. From an enclosed message only the optional ones are taken, so its
// From or Subject can't replace those of the outer message.
void Message::Implementation::Read(std::string_view text, int depth) {
  if (depth == 0) AXO_DEBUG(logger, "parse from source");
  const Head head(text);
  const auto fields = Items<mailimf_field>(head.fields ? head.fields->fld_list : nullptr);
  // An enclosed message without fields goes on to Walk all the same and becomes a plain text part.
  if (depth == 0 && fields.empty()) return;  // no message
  for (const auto* field : fields) {
    if (field->fld_type == MAILIMF_FIELD_OPTIONAL_FIELD)
      TakeOptional(*field->fld_data.fld_optional_field);
    else if (depth == 0)
      TakeField(*field);
  }
  Walk(head, depth);
}

void Message::Implementation::TakeField(const mailimf_field& field) {
  const auto& data = field.fld_data;
  switch (field.fld_type) {
    // Known but not kept; without this case each dated message would log a warning.
    case MAILIMF_FIELD_ORIG_DATE:
      break;
    case MAILIMF_FIELD_FROM:
      from = Mailboxes(data.fld_from->frm_mb_list);
      break;
    case MAILIMF_FIELD_SENDER:
      // Needs the namespace, since the member Read hides the free functions here.
      sender = axo_email::Read(*data.fld_sender->snd_mb);
      break;
    case MAILIMF_FIELD_REPLY_TO:
      Take(reply_to, data.fld_reply_to->rt_addr_list);
      break;
    case MAILIMF_FIELD_TO:
      Take(to, data.fld_to->to_addr_list);
      break;
    case MAILIMF_FIELD_CC:
      Take(cc, data.fld_cc->cc_addr_list);
      break;
    case MAILIMF_FIELD_BCC:
      Take(bcc, data.fld_bcc->bcc_addr_list);
      break;
    case MAILIMF_FIELD_MESSAGE_ID:
      id = Text(data.fld_message_id->mid_value);
      break;
    case MAILIMF_FIELD_IN_REPLY_TO:
      in_reply_to = Ids(data.fld_in_reply_to->mid_list);
      break;
    case MAILIMF_FIELD_REFERENCES:
      references = Ids(data.fld_references->mid_list);
      break;
    case MAILIMF_FIELD_SUBJECT:
      subject = Text(data.fld_subject->sbj_value);
      break;
    default:
      AXO_LOG(logger, WARNING, "unknown field: %d", field.fld_type);
  }
}

void Message::Implementation::TakeOptional(const mailimf_optional_field& field) {
  // The name is stored as it was spelled. A later field of the same name overwrites the earlier,
  // also when it comes from an enclosed message.
  const auto name = str::Trim(Text(field.fld_name)), lower = str::Lower(name);
  // Those of the text's form say nothing any more once it is read.
  if (!lower.starts_with("content-") && lower != "mime-version") optional[name] = str::Trim(Text(field.fld_value));
}

// Collects the parts that hold no others, in their order.
void Message::Implementation::Walk(const Head& head, int depth) {
  const auto type = TypeText(*head.content);
  if (type.starts_with("multipart/")) {
    // A multipart that names no boundary can't be cut and is left out whole.
    const std::unique_ptr<char, decltype(&free)> boundary(mailmime_extract_boundary(head.content), free);
    if (boundary && depth < MaxDepth)
      for (const auto part : Split(head.body, boundary.get())) Walk(Head(part), depth + 1);
  } else if (str::Lower(type).starts_with("message/rfc822")) {
    if (depth < MaxDepth) Read(head.body, depth + 1);
  } else {
    // The structure just points into head, so nothing of it has to be freed, but head must still
    // be alive.
    mailmime_single_fields fields;
    mailmime_single_fields_init(&fields, head.mime.get(), head.content);
    // The name in the disposition goes before the one in the content type. With neither, the name
    // stays empty, which makes the part a text rather than a file.
    const char* name = fields.fld_disposition_filename ? fields.fld_disposition_filename : fields.fld_content_name;
    const char* charset = fields.fld_content_charset ? fields.fld_content_charset : "iso-8859-1";
    // Name comes after Decode, so that folders hidden in encoded words are cut off too:
    // "../dir/c.pdf" is stored as "c.pdf".
    parts.push_back({type, charset, axo_file::Name(Decode(Text(name))), Content(head), ""});
  }
}

// Adds to what the vector holds. A text with a name counts as a file, and a nameless part of
// another type, such as an image, is in neither list.
void Message::GetEmailMsgList(std::vector<EmailMsg>& texts) const {
  for (const auto& part : impl_->parts)
    if (part.name.empty() && part.type.starts_with("text/"))
      texts.push_back({part.type, str::Replace(Convert(part), "\r\n", "\n")});
}

// A part with a path is read from disk at each call, so the file must still exist.
void Message::GetEmailFileList(std::vector<EmailFile>& files) const {
  for (const auto& part : impl_->parts)
    if (!part.name.empty()) files.push_back({part.name, part.path.empty() ? part.data : axo_file::Read(part.path)});
}

}  // namespace axo_email
