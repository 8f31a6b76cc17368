// A list of 10,000 rows with 10 columns, built and written: at most twice what libxml2 needs by hand.
#include <benchmark/benchmark.h>
#include <libaxo/axosession.h>
#include <libxml/tree.h>

namespace {

// With the 10 columns this makes 100,000 fields for both benchmarks.
constexpr int Rows = 10000;
const char* const Columns[] = {"id", "name", "owner", "email", "disk", "limit", "created", "state", "ip", "note"};
const char Value[] = "value of a field";

// The session is new in each pass, so no rows pile up. Str() is inside the loop because writing
// the text is part of what is compared.
void Reply(benchmark::State& state) {
  for (auto _ : state) {
    axo_session::BaseSession ses;
    for (int row = 0; row < Rows; ++row) {
      ses.NewElem();
      for (const auto column : Columns) ses.AddChildNode(column, Value);
    }
    benchmark::DoNotOptimize(ses.xml.Str());
  }
}

// Builds the same rows and columns in libxml2's own tree. Making and freeing the document are both
// timed.
void ByHand(benchmark::State& state) {
  const auto utf8 = [](const char* text) { return reinterpret_cast<const xmlChar*>(text); };
  for (auto _ : state) {
    const xmlDocPtr doc = xmlNewDoc(utf8("1.0"));
    const xmlNodePtr root = xmlNewDocNode(doc, nullptr, utf8("doc"), nullptr);
    // Ties the root to the document, so that the dump finds it and xmlFreeDoc frees the whole
    // tree.
    xmlDocSetRootElement(doc, root);
    for (int row = 0; row < Rows; ++row) {
      const xmlNodePtr elem = xmlNewChild(root, nullptr, utf8("elem"), nullptr);
      for (const auto column : Columns) xmlNewTextChild(elem, nullptr, utf8(column), utf8(Value));
    }
    xmlChar* text = nullptr;
    int size = 0;
    // The dump allocates the text apart from the document, so each needs its own call to free it.
    xmlDocDumpMemoryEnc(doc, &text, &size, "UTF-8");
    xmlFree(text);
    xmlFreeDoc(doc);
  }
}

}  // namespace

BENCHMARK(Reply)->Unit(benchmark::kMillisecond);
BENCHMARK(ByHand)->Unit(benchmark::kMillisecond);
