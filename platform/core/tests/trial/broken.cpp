/*
 * Two modules for a start that fails: good makes an action and an output format, and bad, which
 * names good as what it needs, throws after making an action and an event of its own.
 */
#include <libaxo/axoerr.h>
#include <tvoapi/action.h>
#include <tvoapi/output.h>

#include <ostream>

namespace {

struct Orphan : tvo_api::ConstAction {
  explicit Orphan(const char* name) : ConstAction(name, axo_access::AccessAll) {}
  void Execute(tvo_api::Session& ses) const override { ses.Ok(); }
};

// Adds a node to the answer of echo, so an event left behind would show there.
struct Spoiler : tvo_api::Event {
  Spoiler() : Event("echo", "spoiler", After, "") {}
  void AfterExecute(tvo_api::Session& ses) const override { ses.NewNode("spoiled"); }
};

struct Orphans : tvo_api::OutputFormat {
  Orphans() : OutputFormat("orphans") {}
  std::string ContentType() const override { return "text/plain"; }
  void Write(std::ostream&, const tvo_api::BaseConnection&, const tvo_api::Authen&,
             const axo_xml::Xml&) const override {}
};

// All that these two make has to go when the second one gives up.
TVO_MODULE(good, "") {
  new Orphan("orphan");
  new Orphans;
}

TVO_MODULE(bad, "good") {
  new Orphan("orphan2");
  new Spoiler;
  throw axo_err::Missed("service", "nowhere");
}

}  // namespace
