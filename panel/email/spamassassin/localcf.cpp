/*
 * Splits local.cf into two views, the whitelist_to lines and all the rest, and edits the first as
 * a set of exempted addresses and domains. Both Parse methods look at the same token with opposite
 * tests, so no line belongs to both. An ordinary save of either kind ends in a restart of
 * SpamAssassin. The one interface object has to be registered before interface() is called.
 */
#include <email/spamassassin/localcf.h>
#include <tvoapi/execute.h>
#include <tvoapi/stdconfig.h>

namespace spamass {
namespace {

Interface* registered = nullptr;

}  // namespace

bool SaWlistValues::Parse(Cf& cf) const {
  if (!cf.AtLineStart() || cf.token() != "whitelist_to") return false;
  cf.Rest();
  cf.CacheField(value);
  return true;
}

bool SaValues::Parse(Cf& cf) const {
  if (!cf.AtLineStart() || cf.token() == "whitelist_to") return false;
  cf.CacheField(name);
  cf.Rest();
  cf.CacheField(value);
  return true;
}

SaLocalCf::SaLocalCf() : AxoCachedConfig({.new_file = axo_file::Attrs(0644)}) {
  Add<SaWlistValues>();
  Add<SaValues>();
}

void SaLocalCf::AfterSave(const ConfRef&, SaveReason reason) {
  if (reason == SaveReason::Ordinary) tvo_api::ExecuteLater(axo_cf::GetPath("spamassassin-restart"));
}

StringSet Interface::Read(const ConfRef& file) const {
  StringSet entries;
  const auto line = file.Get<SaWlistValues>();
  for (line->First(); !line->Eof(); line->Next())
    for (const std::string& entry : line->value.List()) entries.insert(entry);
  return entries;
}

void Interface::Add(const ConfRef& file, const std::string& entry) const {
  const auto line = file.Get<SaWlistValues>();
  line->AppendRecord(entry);
  line->Post();
}

void Interface::Remove(const ConfRef& file, const std::string& entry) const {
  const auto line = file.Get<SaWlistValues>();
  for (line->First(); !line->Eof(); line->Next()) {
    if (!line->value.Has(entry)) continue;
    line->value.Delete(entry);
    // A line may hold several entries: without "b", "a b" is written back as "a", while a line
    // left with none is deleted whole.
    line->value.Size() ? line->Post() : line->Delete();
  }
}

void RegisterInterface(Interface* whitelist) {
  email::filter::Register(registered, whitelist, "SpamAssassin management interface already created");
}

Interface* interface() {
  return email::filter::Registered(registered, "Try to use SpamAssassin management interface before it was created");
}

}  // namespace spamass
