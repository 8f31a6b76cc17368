#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <cstdint>
#include <string>

namespace axo_session {

/// One call of a panel function: its named parameters, and the reply document that the function fills.
/// A session and its nodes belong to the thread that serves the call.
class BaseSession {
 public:
  class Field;
  class Page;
  class Banner;

  /// Thrown by NewElem when the reply has taken all the rows that it may. The rows made so far stay.
  struct RecordLimitExceeded {};

  /// How a successful call goes on in the browser: one kind, with the flags above it added.
  enum OkFlags {
    OkPlain = 0,
    OkList = 1,
    OkForm = 2,
    OkTop = 3,
    OkBlank = 4,
    OkUrl = 5,
    OkNotifyUp = 0x10,
    OkChild = 0x20,
  };

  /// The answer of GetRecordLimit for a reply without a limit.
  static constexpr uint32_t NoRecordLimit = UINT32_MAX;

  /// The reply document, with the root "doc". A shared handle: a copy sees the same document.
  axo_xml::Xml xml;

  BaseSession();
  virtual ~BaseSession();

  // Parameters. A missing one reads as an empty text. Everything below asks through these operations, so a session that
  // draws its parameters from elsewhere overrides them once.
  virtual std::string Param(const std::string& name) const;
  virtual void SetParam(const std::string& name, const std::string& value);
  virtual void DelParam(const std::string& name);
  /// Replaces the list by the names of all parameters but the internal ones.
  virtual void GetParams(StringVector& names) const;
  /// Whether the parameter was given, be it empty.
  virtual bool Has(const std::string& name) const;
  /// Whether a check box is ticked.
  virtual bool Checked(const std::string& name) const;
  /// Whether the form was sent with its confirm button, and not to compute its values anew.
  virtual bool IsSubmitted() const;
  /// Whether the form is asked for its first display.
  virtual bool IsGet() const;
  /// Whether the form is asked to compute its values anew after a field changed.
  virtual bool IsSetValues() const;
  /// How many list rows the reply may take. Asked once, on the first row.
  virtual uint32_t GetRecordLimit();

  // Internal parameters carry values between functions. No outside caller can set them, and GetParams leaves them out.
  std::string IParam(const std::string& name) const;
  void SetIParam(const std::string& name, const std::string& value);
  void DelIParam(const std::string& name);
  bool IHas(const std::string& name) const;

  /// Adds an element under the root. It becomes the current element, to which AddChildNode adds.
  axo_xml::XmlNode NewNode(const std::string& name);
  axo_xml::XmlNode NewNode(const std::string& name, const std::string& text);
  /// The first element of that name under the root, made when there is none. It becomes the current element.
  axo_xml::XmlNode GetNode(const std::string& name);
  /// Adds an element under the current one, which stays current.
  axo_xml::XmlNode AddChildNode(const std::string& name, const std::string& text);
  /// Sets an attribute of the element made last.
  void NodeProp(const std::string& name, const std::string& value);

  /// Starts the choices of a select field: "msg" and "val" elements to be added with AddChildNode.
  axo_xml::XmlNode NewSelect(const std::string& name);
  /// Starts a list row, whose fields are added with AddChildNode. Throws RecordLimitExceeded.
  axo_xml::XmlNode NewElem();
  /// Adds a usage bar to the current row.
  void NewIndicator(const std::string& name, int64_t used, int64_t total);

  /// Says that the call succeeded, and with a kind where the browser goes next. The first kind given holds.
  void Ok(int flags = OkPlain, const std::string& text = {});
  /// Asks the browser to keep a cookie. Attributes may be added to the returned element.
  axo_xml::XmlNode SetCookie(const std::string& name, const std::string& value);

  /// Makes the reply a download of this text, under this file name.
  void SendFile(const std::string& name, const std::string& data);
  void SendFromBuffer(const std::string& name, const std::string& data);
  static constexpr uint64_t NoInode = UINT64_MAX;
  /// Makes the reply a download of a file on disk. With an inode, only while it still lies there, behind no link;
  /// with autoremove, the file is removed once it has been sent.
  void SendFromFile(const std::string& name, const std::string& path, bool autoremove = false,
                    uint64_t inode = NoInode);

  // Parts of a page that code adds to its description. They throw an assertion when the reply is not a form.
  /// The form's page of that name, made when there is none.
  Page NewPage(const std::string& name, const std::string& title);
  /// A field directly in the form, outside of its pages. Title and hint go to the reply's messages.
  Field NewField(const std::string& type, const std::string& name, const std::string& title = {},
                 const std::string& hint = {});

  /// A notice above the list or form; the message of that id is its text.
  Banner NewBanner(const std::string& id, int level);

  /// Adds a tree of the directories below a path, in which a form field lets the user pick one: 10,000 at most.
  /// Depth 0 lists one level. Throws axo_file::Fail when the path can't be opened.
  void BuildTree(const std::string& name, const std::string& path, uint64_t depth);

 private:
  axo_xml::XmlNode Download(const std::string& type, const std::string& name, const std::string& data);

  axo_xml::XmlNode current_;
  axo_xml::XmlNode last_;
  StringMap params_;
  uint32_t rows_left_ = NoRecordLimit;
};

/// A form field. The setters change the form's description and return the field, so that they chain.
class BaseSession::Field {
 public:
  /// Makes a field under any element of a form description.
  Field(const axo_xml::XmlNode& parent, const std::string& type, const std::string& name, const std::string& title = {},
        const std::string& hint = {});
  /// A field that exists already, and its control.
  Field(const axo_xml::XmlNode& field, const axo_xml::XmlNode& control);

  /// The control: the element that holds the value.
  axo_xml::XmlNode GetNode() const;

  Field& SetSetValues();
  Field& SetRows(uint64_t rows);
  Field& SetMaxLength(uint64_t length);
  Field& SetReadOnly();
  Field& SetCheck(const std::string& checker, const std::string& args = {});
  Field& SetFullWidth();
  Field& SetType(const std::string& type);
  Field& SetConvert(const std::string& converter);
  /// Only password fields take it.
  Field& SetCheckpasswd(const std::string& value);
  Field& SetDepend(const std::string& field);
  Field& SetTarget(const std::string& target);
  Field& SetNoName();
  Field& SetRequired();
  /// While the field has this value, the field or page `hide` is hidden.
  Field& NewIf(const std::string& value, const std::string& hide, bool shadow = false);
  /// While no condition of the field holds, the field or page `hide` is hidden.
  Field& NewElse(const std::string& hide, bool shadow = false);

 private:
  Field& Prop(const char* name, const std::string& value);

  axo_xml::XmlNode field_;
  axo_xml::XmlNode control_;
};

class BaseSession::Page {
 public:
  explicit Page(const axo_xml::XmlNode& page);
  /// Adds a field at the end of the page.
  Field NewField(const std::string& type, const std::string& name, const std::string& title = {},
                 const std::string& hint = {});

 private:
  axo_xml::XmlNode page_;
};

class BaseSession::Banner {
 public:
  enum LinkType { Help = 0, Url = 1, Func = 2, FormFunc = 3 };
  enum Level { Error = 1, Warning = 2, Info = 3 };

  explicit Banner(const axo_xml::XmlNode& banner);
  /// Makes the banner lead to a help topic, an address or a function. Only FormFunc uses the element id.
  Banner& SetLink(const std::string& info, LinkType type, const std::string& elid = {});
  /// Fills a place of the text with another message.
  Banner& SetMessage(const std::string& msg);
  /// Fills the place "__name__" of the text with a value.
  Banner& SetParam(const std::string& name, const std::string& value);

 private:
  axo_xml::XmlNode banner_;
};

/// Adds the directories below a path to a "tlist" element, in order of their names, and `depth` levels below them.
void FillTree(const axo_xml::XmlNode& parent, const std::string& path, uint64_t depth);
/// The first child whose text is greater, or an empty node.
axo_xml::XmlNode GetSortNode(const axo_xml::XmlNode& parent, const std::string& text);

// Several element ids in one text, as in the parameter "elid" of a group operation.
/// The list with one more id at its end. An empty id adds nothing.
std::string AppendElid(const std::string& list, const std::string& elid);
/// Takes the first id off the list.
std::string GetElid(std::string& list);
/// Returns the id at that place, and goes on to the next one. For lists of any length.
std::string GetElid(const std::string& list, size_t& place);

}  // namespace axo_session
