#pragma once
#include <libaxo/axoemail.h>
#include <libaxo/axolog.h>
#include <libetpan/libetpan.h>

#include <optional>
#include <string_view>
#include <utility>

namespace axo_email {

extern axo_log::Module logger;

struct Mailbox {
  std::string name;
  std::string address;
};

/// A mailbox, or a group of them under its name.
struct Address : Mailbox {
  std::optional<std::vector<Mailbox>> group;
};

/// A file when it has a name.
struct Part {
  std::string type;  // with its parameters
  std::string charset;
  std::string name;
  std::string data;
  std::string path;  // of the file that holds the data, until it is needed
};

struct Head;

struct Message::Implementation {
  /// Takes what a message's text holds, or that of a message inside it.
  void Read(std::string_view text, int depth = 0);

  std::vector<Mailbox> from;
  std::optional<Mailbox> sender;
  std::vector<Address> to, reply_to, cc, bcc;
  Texts in_reply_to, references;
  std::string id;
  std::string subject;  // as it stands in the header
  StringMap optional;
  std::vector<Part> parts;

 private:
  void TakeField(const mailimf_field& field);
  void TakeOptional(const mailimf_optional_field& field);
  void Walk(const Head& head, int depth);
};

/// The parts of one of the library's lists; none for a missing one.
template <class T>
std::vector<T*> Items(const clist* list) {
  std::vector<T*> items;
  for (const clistcell* cell = list ? clist_begin(list) : nullptr; cell; cell = clist_next(cell))
    items.push_back(static_cast<T*>(clist_content(cell)));
  return items;
}

inline std::string Text(const char* text) {
  return text ? text : "";
}

/// For texts of the header, where a line end would begin a field, and for commands.
std::string OneLine(std::string text);

Mailbox Read(const mailimf_mailbox& mailbox);
Address Read(const mailimf_address& address);

/// A content type with its parameters.
std::string TypeText(const mailmime_content& content);

/// Encoded words as the UTF-8 that they stand for.
std::string Decode(const std::string& text);

}  // namespace axo_email
