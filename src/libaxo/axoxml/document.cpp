#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <libaxo/axoxml/native.h>
#include <libxml/parser.h>
#include <libxml/xmlsave.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <string_view>

namespace axo_xml {
namespace {

axo_log::Module logger("libaxo", "core");

// libxml2 wants to be set up before several threads use it.
[[maybe_unused]] const bool ready = (xmlInitParser(), true);

using DocPtr = std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)>;

// What follows `node` in document order below `top`.
xmlNodePtr NextInTree(xmlNodePtr node, const xmlNode* top) {
  // What an entity stands for hangs below the declaration, not here.
  if (node->children && node->type != XML_ENTITY_REF_NODE) return node->children;
  while (node != top && !node->next) node = node->parent;
  return node == top ? nullptr : node->next;
}

bool IsBlank(const xmlChar* text) {
  return !text || text[std::strspn(Chars(text), " \t\r\n")] == '\0';
}

// --- Reading ---
//
// Documents of any size are welcome, so libxml2's own limits are off (XML_PARSE_HUGE). They also guarded against small
// documents that stand for huge ones, by what they declare at their beginning. None of ours declares anything.

// libxml2 compares each attribute of an element with all others. A few megabytes from somebody's server can hold half a
// million, which would take it a quarter of an hour.
constexpr int MostAttributes = 1000;

// libxml2 copies a tree with a call for each level. With some ten thousand of them that ends the whole program.
constexpr int MostLevels = 1000;

// Looks for such an element in a document that comes piece by piece, before the parser gets it.
class Attributes {
 public:
  /// False when one has too many.
  bool Take(const char* text, std::size_t size) {
    for (const char* const end = text + size; text < end && count_ <= MostAttributes; ++text) {
      if (place_ == Outside) text = std::find(text, end, '<');
      if (text == end) break;
      Take(*text);
    }
    return count_ <= MostAttributes;
  }

 private:
  void Take(char c) {
    if (c == '<') {  // stands in no tag, nor in the quotes there
      place_ = Begin;
      count_ = 0;
    } else if (place_ == Begin) {
      place_ = c == '!' || c == '?' ? Outside : Tag;
    } else if (place_ == Quotes) {
      if (c == quote_) place_ = Tag;
    } else if (place_ == Tag && (c == '"' || c == '\'')) {
      place_ = Quotes;
      quote_ = c;
      ++count_;
    } else if (c == '>') {
      place_ = Outside;
    }
  }

  enum { Outside, Begin, Tag, Quotes } place_ = Outside;
  char quote_ = 0;
  int count_ = 0;
};

// In others, such as UTF-16 or those of mainframes, "<" has other bytes, and what is looked for above wouldn't be seen.
bool HasUsualSigns(const std::string& encoding) {
  constexpr std::string_view usual[] = {"utf-8",     "utf8",  "us-ascii",    "ascii",
                                        "iso-8859-", "latin", "windows-125", "koi8-"};
  return std::ranges::any_of(usual,
                             [name = str::Lower(encoding)](std::string_view start) { return name.starts_with(start); });
}

void Stop(void* context) {
  const auto parser = static_cast<xmlParserCtxtPtr>(context);
  xmlStopParser(parser);
  parser->wellFormed = 0;
}

void OnStart(void* context) {
  xmlSAX2StartDocument(context);
  const auto buffer = static_cast<xmlParserCtxtPtr>(context)->input->buf;
  if (buffer && buffer->encoder && !HasUsualSigns(buffer->encoder->name)) Stop(context);
}

void OnDoctype(void* context, const xmlChar* name, const xmlChar* publicId, const xmlChar* systemId) {
  if (*static_cast<xmlParserCtxtPtr>(context)->input->cur == '[') return Stop(context);
  xmlSAX2InternalSubset(context, name, publicId, systemId);
}

void OnElement(void* context, const xmlChar* name, const xmlChar* prefix, const xmlChar* uri, int spaces,
               const xmlChar** space, int attributes, int defaulted, const xmlChar** attribute) {
  const auto parser = static_cast<xmlParserCtxtPtr>(context);
  if (parser->nodeNr >= MostLevels || parser->nsNr > 2 * MostAttributes) return Stop(context);
  xmlSAX2StartElementNs(context, name, prefix, uri, spaces, space, attributes, defaulted, attribute);
}

// A parser that refuses such documents, and remembers the place of the first fault.
class Parser {
 public:
  explicit Parser(xmlParserCtxtPtr parser) : parser_(parser, xmlFreeParserCtxt) {
    if (!parser) throw Fail("parser");
    parser->_private = this;
    parser->sax->startDocument = OnStart;
    parser->sax->internalSubset = OnDoctype;
    parser->sax->startElementNs = OnElement;
    parser->sax->error = OnError;
  }

  xmlParserCtxtPtr get() const { return parser_.get(); }
  bool Failed() const { return !parser_->wellFormed; }

  /// The document if it is sound. The log tells what was wrong, and where.
  DocPtr Check(xmlDocPtr made) const {
    DocPtr doc(made, xmlFreeDoc);
    if (doc && !Failed()) return doc;
    AXO_LOG(logger, WARNING, "Bad XML, line %d: %s", line_, *fault_ ? fault_ : "it stands for too much");
    return {nullptr, xmlFreeDoc};
  }

 private:
  static void OnError(void* context, const char*, ...) {
    const auto parser = static_cast<xmlParserCtxtPtr>(context);
    auto& self = *static_cast<Parser*>(parser->_private);
    const xmlError& error = parser->lastError;
    if (!self.line_ && error.message) {
      self.line_ = error.line;
      std::snprintf(self.fault_, sizeof self.fault_, "%.*s", static_cast<int>(std::strcspn(error.message, "\n")),
                    error.message);
    }
    xmlParserError(context, "%s", error.message);  // to standard error, as ever
  }

  std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser_;
  int line_ = 0;
  char fault_[200] = "";
};

// Takes away the bytes that no XML document may hold.
std::string DropBadBytes(const std::string& text) {
  std::string clean;
  clean.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    const auto byte = static_cast<unsigned char>(text[i]);
    if (byte >= 0xF8 && byte <= 0xFB) {
      i += 4;
    } else if (byte == 0xFC || byte == 0xFD) {
      i += 5;
    } else if (byte >= 0x20 || byte == '\t' || byte == '\n' || byte == '\r') {
      clean += text[i];
    }
  }
  return clean;
}

// --- Writing ---

int XmlWriteOutput(void* stream, const char* bytes, int length) {
  auto& out = *static_cast<std::ostream*>(stream);
  const axo_thread::NoFail whole;
  try {
    AXO_LOG(logger, TRACE, "%s", __func__);
    out.write(bytes, length);
  } catch (...) {  // must not pass through libxml2; the writer reports it
    return -1;
  }
  return out.bad() ? -1 : length;
}

int AppendOutput(void* string, const char* bytes, int length) {
  auto& text = *static_cast<std::string*>(string);
  try {
    // Long texts grow in large steps: fresh memory costs more than what is written to it.
    const std::size_t size = text.size() + length;
    if (!text.empty() && size > text.capacity()) text.reserve(4 * size);
    text.append(bytes, length);
  } catch (...) {
    return -1;
  }
  return length;
}

struct Target {
  xmlOutputWriteCallback write;
  void* place;
  bool is_utf8;
  char begun[4] = {};  // a character that isn't complete yet
  int sequence = 0, expected = 0;
};

// A text in memory can hold any name of a file, also one in another encoding, but no reader takes a document with
// control characters or with half ones. The sign in their place belongs to no file, so nobody takes the name for that
// of another one.
int CleanOutput(void* target, const char* bytes, int length) {
  auto& to = *static_cast<Target*>(target);
  const auto plain = [](unsigned char c) { return (c >= ' ' && c < 0x80) || c == '\t' || c == '\n' || c == '\r'; };
  if (!to.is_utf8 || (!to.expected && std::all_of(bytes, bytes + length, plain)))
    return to.write(to.place, bytes, length);
  try {
    std::string clean;
    for (int i = 0; i < length; ++i) {
      const std::size_t before = to.sequence - to.expected;
      to.begun[before] = bytes[i];
      std::size_t kept = 0;
      RemoveBadChars(to.begun, 1, kept, to.sequence, to.expected);
      if (kept <= before) clean += "\uFFFD";
      if (!to.expected) clean.append(to.begun, kept);
    }
    return to.write(to.place, clean.data(), static_cast<int>(clean.size())) < 0 ? -1 : length;
  } catch (...) {
    return -1;
  }
}

// Takes out the blanks between elements: the writer indents only where no text stands.
void DropIndentation(xmlNodePtr top) {
  const auto isText = [](const xmlNode* node) { return node && node->type == XML_TEXT_NODE; };
  for (xmlNodePtr next, node = top; node; node = next) {
    next = NextInTree(node, top);
    if (isText(node) && IsBlank(node->content) && (node->prev || node->next) && !isText(node->prev) &&
        !isText(node->next)) {
      xmlUnlinkNode(node);
      xmlFreeNode(node);
    }
  }
}

void Write(xmlDocPtr doc, bool formatted, xmlOutputWriteCallback write, void* target) {
  DocPtr copy(nullptr, xmlFreeDoc);
  if (formatted) {
    copy.reset(doc = xmlCopyDoc(doc, 1));
    if (!doc) throw Fail("copy");
    if (const xmlNodePtr root = xmlDocGetRootElement(doc)) DropIndentation(root);
  }
  const char* encoding = reinterpret_cast<const char*>(doc->encoding);
  Target clean{write, target, !encoding || str::Lower(encoding) == "utf-8"};
  const xmlOutputBufferPtr out = xmlOutputBufferCreateIO(CleanOutput, nullptr, &clean, nullptr);
  if (!out || xmlSaveFormatFileTo(out, doc, nullptr, formatted) == -1) throw Fail("write");
}

}  // namespace

// --- The record ---

Xml::Data::~Data() {
  FreeBuried();
  if (doc) xmlFreeDoc(doc);
  xmlFreeNsList(namespaces);
}

Xml::Data* Xml::Data::CreateDoc() {
  DocPtr doc(xmlNewDoc(Utf8("1.0")), xmlFreeDoc);
  axo_err::Assert(doc, "Failed to create XML document");
  doc->encoding = xmlStrdup(Utf8("UTF-8"));
  // Keeps each name once, as the parser's documents do: the rows of a long list take a third of the time.
  doc->dict = xmlDictCreate();
  xmlDocSetRootElement(doc.get(), xmlNewDocNode(doc.get(), nullptr, Utf8("doc"), nullptr));
  return new Data(doc.release());
}

void Xml::Data::Drop(std::uint64_t as) {
  if (as == NodeUser && users.load(std::memory_order_acquire) / NodeUser == 1) FreeBuried();
  if (users.fetch_sub(as, std::memory_order_acq_rel) == as) delete this;
}

void Xml::Data::Bury(xmlNodePtr node) {
  xmlNodePtr head = buried.load(std::memory_order_relaxed);
  do {
    node->_private = head;
  } while (!buried.compare_exchange_weak(head, node, std::memory_order_release, std::memory_order_relaxed));
}

void Xml::Data::FreeBuried() {
  for (xmlNodePtr next, top = buried.exchange(nullptr, std::memory_order_acquire); top; top = next) {
    next = static_cast<xmlNodePtr>(top->_private);
    // A node that was moved elsewhere may still stand in a name space declared here.
    for (xmlNodePtr node = top; node; node = NextInTree(node, top)) {
      if (node->type != XML_ELEMENT_NODE || !node->nsDef) continue;
      xmlNsPtr last = node->nsDef;
      while (last->next) last = last->next;
      last->next = std::exchange(namespaces, std::exchange(node->nsDef, nullptr));
    }
    xmlFreeNode(top);
  }
}

// --- The handle ---

Xml::Xml(std::istream& stream) {
  Load(stream);
}

Xml::Xml(const Xml& other) noexcept : data_(other.data_) {
  if (data_) data_->Hold(Data::Handle);
}

Xml& Xml::operator=(Xml other) noexcept {
  std::swap(data_, other.data_);
  return *this;
}

Xml::~Xml() {
  if (data_) data_->Drop(Data::Handle);
}

Xml::Data& Xml::Record() const {
  if (!data_) data_ = Data::CreateDoc();
  return *data_;
}

XmlNode Xml::GetRoot() const {
  Data& record = Record();
  return MakeNode(xmlDocGetRootElement(record.doc), &record);
}

XmlNode Xml::SetRoot(Name name, bool returnOld) const {
  const xmlNodePtr root = xmlNewDocNode(Record().doc, nullptr, Utf8(name), nullptr);
  if (!root) throw Fail("new_node", name ? std::string(name) : "");
  return SetRoot(MakeNode(root, data_, false), returnOld);
}

XmlNode Xml::SetRoot(const XmlNode& node, bool returnOld) const {
  axo_err::Assert(node, "try to use dummy node as root node");
  if (!node.IsNode()) throw Fail("insert_node");
  const XmlNode root = Insertable(Record(), node, nullptr);
  const xmlNodePtr old = xmlDocSetRootElement(data_->doc, root.Record()->node);
  root.Record()->linked = true;
  const XmlNode former = MakeNode(old, data_, false);
  return returnOld ? former : root;
}

void Xml::Load(std::istream& stream) {
  AXO_LOG(logger, TRACE, "%s", __func__);
  char buffer[1024];
  stream.read(buffer, 4);
  const std::size_t begin = stream.gcount();
  if (begin == 0) throw Fail("read");

  // The parser sees the first bytes as they are, to recognise the encoding. A character that they begin stays for the
  // next piece.
  std::size_t length = 0;  // of what passed the filter, and of the unfinished character at its end
  int sequence = 0, expected = 0;
  char copy[4];
  std::memcpy(copy, buffer, begin);
  RemoveBadChars(copy, begin, length, sequence, expected);
  std::size_t carry = sequence - expected;
  Attributes attributes;
  attributes.Take(buffer, begin - carry);
  const Parser parser(xmlCreatePushParserCtxt(nullptr, nullptr, buffer, static_cast<int>(begin - carry), "stream"));
  xmlCtxtUseOptions(parser.get(), XML_PARSE_HUGE);
  std::memmove(buffer, buffer + begin - carry, carry);

  long skipped = static_cast<long>(carry);
  for (bool last = false; !last;) {
    stream.read(buffer + carry, sizeof buffer - carry);
    last = !stream.good();
    RemoveBadChars(buffer, stream.gcount(), length, sequence, expected);
    carry = sequence - expected;
    skipped += stream.gcount() + static_cast<long>(carry) - static_cast<long>(length);
    length -= carry;
    if (!attributes.Take(buffer, length)) parser.get()->wellFormed = 0;
    if (!parser.Failed()) xmlParseChunk(parser.get(), buffer, static_cast<int>(length), last);
    if (parser.Failed()) break;
    std::memmove(buffer, buffer + length, carry);
  }
  DocPtr doc = parser.Check(std::exchange(parser.get()->myDoc, nullptr));
  if (!doc) throw Fail("parse", std::string(buffer, length));
  *this = Xml(new Data(doc.release()));
  if (skipped) AXO_LOG(logger, WARNING, "Xml parse. Skipped %d bad chars", static_cast<int>(skipped));
}

void Xml::LoadFromFile(const std::string& path) {
  AXO_LOG(logger, TRACE, "%s filename = '%s'", __func__, path.c_str());
  const bool empty = axo_file::Info(path).Size() == 0;
  *this = Xml();
  if (empty) {
    AXO_LOG(logger, WARNING, "Empty XML file '%s'", path.c_str());
    return;
  }
  // libxml2 would unpack a compressed one, however large that is.
  const std::string text = axo_file::Read(path);
  if (!Attributes().Take(text.data(), text.size())) throw Fail("parse_file", path);
  const Parser parser(xmlNewParserCtxt());
  DocPtr doc = parser.Check(xmlCtxtReadMemory(parser.get(), text.data(), static_cast<int>(text.size()), path.c_str(),
                                              nullptr, XML_PARSE_HUGE));
  if (!doc) throw Fail("parse_file", path);
  *this = Xml(new Data(doc.release()));
}

void Xml::LoadFromString(const std::string& text) {
  const std::string clean = DropBadBytes(text);
  *this = Xml();
  if (text.empty()) {
    AXO_LOG(logger, WARNING, "Use empty string as XML document");
    return;
  }
  if (!Attributes().Take(clean.data(), clean.size())) throw Fail("parse", "too many attributes");
  const Parser parser(xmlNewParserCtxt());
  DocPtr doc = parser.Check(
      xmlCtxtReadMemory(parser.get(), clean.data(), static_cast<int>(clean.size()), nullptr, nullptr, XML_PARSE_HUGE));
  if (!doc) throw Fail("parse", clean);
  *this = Xml(new Data(doc.release()));
  AXO_LOG(logger, TRACE, "%s data = '%s'", __func__, axo_client::MaskedText(*this).c_str());
}

void Xml::Save(std::ostream& stream, bool formatted) const {
  AXO_LOG(logger, TRACE, "%s", __func__);
  Write(Record().doc, formatted, XmlWriteOutput, &stream);
}

void Xml::Save(const std::string& path, bool formatted) const {
  AXO_LOG(logger, TRACE, "%s filename = '%s'", __func__, path.c_str());
  std::ofstream file(path, std::ios::trunc);
  if (file) Save(file, formatted);
  file.close();
  if (!file) throw Fail("write", path);  // no such folder, or a full disk
}

std::string Xml::Str(bool formatted) const {
  AXO_LOG(logger, TRACE, "%s", __func__);
  std::string text;
  Write(Record().doc, formatted, AppendOutput, &text);
  return text;
}

}  // namespace axo_xml
