/*
 * Compiles XSLT stylesheets with libxslt, runs them on documents and gives them extension
 * functions written in C++. A constructor compiles a copy of the document, once Init has
 * registered the functions; Transform then makes a context for one run, applies the stylesheet and
 * writes the result. Call stands between libxslt and the C++ functions: it takes the arguments off
 * the XPath stack and puts the result back. An exception travels round the C frames through the
 * context's _private, which Transform points at a local variable before the run and looks at
 * afterwards.
 */
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axoxml/native.h>
#include <libaxo/axoxml_xslt.h>
#include <libxml/xpathInternals.h>
#include <libxslt/extensions.h>
#include <libxslt/transform.h>
#include <libxslt/xsltutils.h>

#include <memory>
#include <ostream>

namespace axo_xml {

namespace {

axo_log::Module logger("libaxo", "core");

// Thrown by a function for arguments that it can't work with; the stylesheet sees XPath's own error.
struct BadArguments {};

// Puts a backslash before quotes and backslashes, and turns a control character into a backslash
// and its letter: a line feed becomes \n in two characters. The two strings inside run in
// parallel, so a new control needs its letter at the same position.
std::string FixQuote(const StringVector& args) {
  std::string result;
  for (const char c : args[0]) {
    static const std::string controls = "\n\r\t\f\v", letters = "nrtfv";
    const size_t control = controls.find(c);
    if (control != std::string::npos || c == '\'' || c == '"' || c == '\\') result += '\\';
    result += control == std::string::npos ? c : letters[control];
  }
  return result;
}

// An empty search text would match nowhere in particular, so the input comes back unchanged.
std::string Replace(const StringVector& args) {
  return args[1].empty() ? args[0] : str::Replace(args[0], args[1], args[2]);
}

std::string EscapeUrl(const StringVector& args) {
  return str::url::Encode(args[0]);
}

// The first ten characters are the date: of "2024-05-17 12:30:00" the time is cut off before
// parsing. An empty input gives an empty result instead of a parsing attempt.
std::string DateFormat(const StringVector& args) {
  if (args[0].empty()) return "";
  return axo_date::Format(long(axo_date::Date(args[0].substr(0, 10))), args[1].c_str());
}

// The shift leaves 63 random bits. A double holds 53 of them exactly, so large values are rounded.
// The argument is ignored, but the registration demands one.
double Random(const StringVector&) {
  return static_cast<double>(str::Random<uint64_t>() >> 1);
}

// Three digits in words, with the name of their group: 0 the units, 1 the thousands, and so on.
std::string GroupInWords(const std::string& digits, size_t group, bool feminine) {
  static const char* const hundreds[] = {"",        "сто",      "двести",  "триста",    "четыреста",
                                         "пятьсот", "шестьсот", "семьсот", "восемьсот", "девятьсот"};
  static const char* const tens[] = {"",          "",           "двадцать",  "тридцать",    "сорок",
                                     "пятьдесят", "шестьдесят", "семьдесят", "восемьдесят", "девяносто"};
  static const char* const teens[] = {"десять",     "одиннадцать", "двенадцать", "тринадцать",   "четырнадцать",
                                      "пятнадцать", "шестнадцать", "семнадцать", "восемнадцать", "девятнадцать"};
  static const char* const units[] = {"", "один", "два", "три", "четыре", "пять", "шесть", "семь", "восемь", "девять"};
  static const char* const scales[] = {"", " тысяч", " миллион", " миллиард", " триллион"};

  const int hundred = digits[0] - '0', ten = digits[1] - '0', unit = digits[2] - '0';
  // An empty group gets no scale name either: 1000000 has no word for its thousands. The test
  // comes before the limit below, so leading zeros beyond the trillions do no harm.
  if (!hundred && !ten && !unit) return "";
  if (group >= std::size(scales)) throw BadArguments();

  std::string words = hundreds[hundred];
  // Ten to nineteen are single words, so the ten and the unit are looked up together: "012" takes
  // teens[2].
  if (ten == 1) {
    words = str::Append(words, teens[unit], " ");
  } else {
    words = str::Append(words, tens[ten], " ");
    words = str::Append(words, feminine && unit == 1 ? "одна" : feminine && unit == 2 ? "две" : units[unit], " ");
  }
  words += scales[group];

  // Russian has three forms after a number: 1 and 21 take the first, 2 to 4 and 22 the second, the
  // rest the third. 11 to 14 belong to the rest, hence the test of ten.
  const bool one = ten != 1 && unit == 1, few = ten != 1 && unit >= 2 && unit <= 4;
  // The stem " тысяч" is itself the third form, while the larger scales are stored in their first
  // form and get "ов" for it.
  if (group == 1) return words + (one ? "а" : few ? "и" : "");
  if (group > 1) return words + (one ? "" : few ? "а" : "ов");
  return words;
}

// Spells the part before the dot in words and leaves the rest in digits. The second argument
// chooses the currency: "UAH", "NULL" for words alone, anything else for roubles.
std::string StrSum(const StringVector& args) {
  const std::string currency = args.size() > 1 ? args[1] : "";
  const bool hryvnia = currency == "UAH";
  std::string fraction = args[0];
  const bool negative = fraction.starts_with('-');
  if (negative) fraction.erase(0, 1);
  // With the sign gone, digits and dots are all that may be left; "1,50" or "1e5" is refused.
  // GroupInWords computes with the characters and relies on this.
  if (fraction.find_first_not_of("0123456789.") != std::string::npos) throw BadArguments();

  std::string whole = str::GetWord(fraction, '.');
  // Fills up to whole groups of three: "1234" becomes "001234", while six digits get nothing,
  // thanks to the outer remainder.
  whole.insert(0, (3 - whole.size() % 3) % 3, '0');
  std::string words;
  for (size_t group = 0; group * 3 < whole.size(); ++group) {
    const auto digits = whole.substr(whole.size() - 3 * (group + 1), 3);
    // Groups come from the right, so each is put in front of the words so far: "234" first, then
    // "001" as the thousand before it. Thousands are feminine, and so are units of hryvnia.
    words = str::Append(GroupInWords(digits, group, group == 1 || (group == 0 && hryvnia)), words, " ");
  }
  if (words.empty())
    words = "ноль";
  else if (negative)
    words.insert(0, hryvnia ? "мінус " : "минус ");
  if (currency == "NULL") return words;
  return words + (hryvnia ? " грн. " : " руб. ") + fraction + " коп.";
}

// Lets libxslt call a function. An error must not pass through its frames: it waits in the transformation, which stops.
template <auto Function, size_t Least, size_t Most = Least>
void Call(xmlXPathParserContextPtr parser, int count) {
  try {
    StringVector args(count);
    // The last argument lies on top of the stack, so the list is filled from its end. All are
    // popped before their number is checked.
    for (auto arg = args.rbegin(); arg != args.rend(); ++arg) *arg = Take(xmlXPathPopString(parser));
    if (args.size() < Least || args.size() > Most) throw BadArguments();
    const auto result = Function(args);
    // A double becomes an XPath number, so stylesheets can calculate with it; the other results
    // become strings.
    if constexpr (std::is_same_v<decltype(result), const double>)
      valuePush(parser, xmlXPathNewFloat(result));
    else
      valuePush(parser, xmlXPathNewString(Utf8(result)));
  } catch (const BadArguments&) {
    xmlXPathSetArityError(parser);
  } catch (...) {
    // _private is the address of the exception_ptr in Transform, so this works just while that
    // call is running.
    const auto transformation = xsltXPathGetTransformContext(parser);
    *static_cast<std::exception_ptr*>(transformation->_private) = std::current_exception();
    transformation->state = XSLT_STATE_STOPPED;
    // libxslt expects a function to leave a value on the stack, also when the run is about to
    // stop.
    valuePush(parser, xmlXPathNewCString(""));
  }
}

void Init() {
  // The initialisation of a static local runs once, even if several threads arrive together; the
  // registration is global to libxslt.
  static const bool done = [] {
    xsltInit();
    const std::pair<const char*, xmlXPathFunction> functions[] = {
        {"fixquote", Call<FixQuote, 1>},     {"replace", Call<Replace, 3>}, {"escapeurl", Call<EscapeUrl, 1>},
        {"dateformat", Call<DateFormat, 2>}, {"random", Call<Random, 1>},   {"strsum", Call<StrSum, 1, 2>}};
    for (const auto& [name, function] : functions)
      xsltRegisterExtModuleFunction(Utf8(name), Utf8(XsltNamespace), function);
    return true;
  }();
  (void)done;
}

}  // namespace

using Style = std::unique_ptr<xsltStylesheet, decltype(&xsltFreeStylesheet)>;

struct Xslt::Data {
  Style style;
};

namespace {

// The stylesheet, or none when the document is no such thing.
Style Compile(const Xml& xml) {
  Init();
  // It keeps the document that it is made of, so it gets its own; relative includes start from the name.
  const xmlDocPtr doc = xmlCopyDoc(xml.Record().doc, 1);
  if (doc && !doc->URL) doc->URL = xmlStrdup(xml.Record().doc->URL);
  Style style(xsltParseStylesheetDoc(doc), xsltFreeStylesheet);
  // A successful compilation hands the copy over to the stylesheet, which frees it; after a
  // failure it still belongs to this function.
  if (!style) xmlFreeDoc(doc);
  return style;
}

}  // namespace

Xslt::Xslt(const std::string& path) : data_(new Data{Compile(XmlFile(path))}) {
  if (!data_->style) throw Fail("stylesheet_file", path);
}

Xslt::Xslt(std::istream& stream) : data_(new Data{Compile(Xml(stream))}) {
  if (!data_->style) throw Fail("stylesheet");
}

void Xslt::Transform(const Xml& xml, std::ostream& out) const {
  axo_err::Assert(data_, "XSLT object is not initialized");
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const xsltStylesheetPtr style = data_->style.get();
  // Declared before the context, so it outlives the pointer to it that the context holds.
  std::exception_ptr error;
  const std::unique_ptr<xsltTransformContext, decltype(&xsltFreeTransformContext)> context(
      xsltNewTransformContext(style, xml.Record().doc), xsltFreeTransformContext);
  if (!context) throw Fail("transform");
  context->_private = &error;
  const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> result(
      xsltApplyStylesheetUser(style, xml.Record().doc, nullptr, nullptr, nullptr, context.get()), xmlFreeDoc);
  // Comes before the check of the result, since the exception of a function says more than a
  // general failure and a stopped run may still return a document.
  if (error) std::rethrow_exception(error);
  if (!result) throw Fail("transform");

  xmlChar* text = nullptr;
  int length = 0;
  // Serialises by the stylesheet's own xsl:output settings, such as method and encoding, hence the
  // style as an argument.
  const int written = xsltSaveResultToString(&text, &length, result.get(), style);
  const std::unique_ptr<xmlChar, void (*)(void*)> owner(text, [](void* memory) { xmlFree(memory); });
  if (written < 0 || !out.write(Chars(text), length)) throw Fail("write");
}

}  // namespace axo_xml
