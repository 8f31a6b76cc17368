#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axotypes.h>

#include <memory>
#include <string>
#include <vector>

/// Mail: messages here, sending them in axoemail_smtp.h, fetching them in axoemail_income.h.
namespace axo_email {

/// An error of type "email", which the maker wants to hear of.
class Fail : public axo_err::Error {
 public:
  Fail(const std::string& object, const std::string& value);
};

/// A text of a message that was read: with its full type, in UTF-8, lines ended by line feeds.
struct EmailMsg {
  std::string type;
  std::string text;
};

/// A file that came with a message.
struct EmailFile {
  std::string name;
  std::string data;
};

/// A mail message, built step by step or read from a text. Copies share it.
///
///   axo_email::Message letter;
///   letter.SetFrom("Panel <panel@example.com>").SetTo(address).SetSubject(subject).AddTextMsg(text, "text/plain");
///
/// An address is given as "Name <user@host>" or as the bare address, or in two parts that nobody checks. One that can't
/// be read is left out, but for those of To: these throw Fail.
class Message {
 public:
  using Texts = std::vector<std::string>;

  Message();
  /// Reads a message. Whatever can't be read stays empty.
  explicit Message(const std::string& text);

  // Set replaces what there was, Add adds one more.
  Message& SetFrom(const std::string& address);
  Message& SetFrom(const std::string& name, const std::string& address);
  Message& AddFrom(const std::string& address);
  Message& SetSender(const std::string& address);
  Message& SetSender(const std::string& name, const std::string& address);
  Message& SetTo(const std::string& address);
  Message& SetTo(const std::string& name, const std::string& address);
  Message& AddTo(const std::string& address);
  Message& SetReplyTo(const std::string& address);
  Message& AddReplyTo(const std::string& address);
  Message& SetCc(const std::string& address);
  Message& AddCc(const std::string& address);
  /// These get the message and are named nowhere in it.
  Message& SetBcc(const std::string& address);
  Message& AddBcc(const std::string& address);

  // Ids stand without their angle brackets.
  Message& SetInReplyTo(const Texts& ids);
  Message& AddInReplyTo(const std::string& id);
  Message& SetReferences(const Texts& ids);
  Message& AddReferences(const std::string& id);
  Message& SetMessageId(const std::string& id);

  Message& SetSubject(const std::string& text);
  /// A header field of any other name.
  Message& AddOptional(const std::string& name, const std::string& value);

  /// A text in UTF-8, of a type such as "text/html".
  Message& AddTextMsg(const std::string& text, const std::string& type);
  /// A file, which is read when the message is written. Without a name it goes under its own.
  Message& AddFileMsg(const std::string& path, const std::string& type, const std::string& name = {});

  // Addresses with the names before them, or alone. Those in groups are left out.
  Texts From(bool address_only) const;
  Texts To(bool address_only) const;
  Texts ReplyTo(bool address_only) const;
  Texts Cc(bool address_only) const;
  Texts Bcc(bool address_only) const;
  /// The address in angle brackets, behind the name.
  std::string Sender() const;
  std::string Subject() const;
  std::string MessageId() const;
  Texts InReplyTo() const;
  Texts References() const;
  StringMap Optional() const;
  std::string Optional(const std::string& name) const;

  /// The whole message as it is sent. Gives it an id if it has none. Throws axo_file::Fail when a file can't be read.
  std::string Str() const;

  // What came in a message that was read, nested ones included, in its order.
  void GetEmailMsgList(std::vector<EmailMsg>& texts) const;
  void GetEmailFileList(std::vector<EmailFile>& files) const;

  struct Implementation;

 private:
  friend class SmtpServer;
  std::shared_ptr<Implementation> impl_;
};

/// A subject as it stands in a message's header.
std::string MakeValidSubject(const std::string& text);

}  // namespace axo_email
