/*
 * Teaches the cached configuration parser the statements of a named.conf that matter here: zones,
 * views with zones of their own, and listen-on lists. A Parse starts with the statement's first
 * word as the current token, caches the values it meets, and returns false when the statement is
 * another one or breaks off. NamedConf joins the three types under one set of marks, quotes and
 * comments, and FindStatement and ReadListenOn reach their rows through it.
 */
#include <dns/names.h>
#include <dns/statements.h>

namespace tvo_dns {
namespace {

/// Steps to the "{" of a statement; false when it ends without one.
bool OpenBlock(Cf& cf) {
  while (cf.Next() && cf.token() != ";")
    if (cf.token() == "{") return true;
  return false;
}

/// Reads a block up to its "}". `take` is offered the first word of each statement in it; it reads that statement to
/// its ";", or nothing.
template <class Take>
bool ReadBlock(Cf& cf, Take take) {
  int depth = 1;
  // `first` holds where a statement may begin: after the opening brace and after each ";". It also
  // stays true after `take` has read a statement, because that one ended at its ";".
  for (bool first = true; cf.Next();) {
    if (depth == 1 && first && take()) continue;
    // In "allow-query { any; };" the depth goes 1, 2, 1, so the words inside are not offered to
    // `take`.
    depth += (cf.token() == "{") - (cf.token() == "}");
    if (depth == 0) return true;
    first = cf.token() == ";";
  }
  return false;
}

bool EndStatement(Cf& cf) {
  if (!cf.Next() || cf.token() != ";") return false;
  cf.EndHere();
  return true;
}

struct ViewStatement : HeadDataSet {
  dd::Field name{this, "name"};
  ZoneStatement zones{this};

 protected:
  bool Parse(Cf& cf) const override {
    if (cf.token() != "view" || !cf.Next()) return false;
    cf.CacheField(name);
    if (!OpenBlock(cf) || !ReadBlock(cf, [&] { return cf.ParseSlaves(); })) return false;
    // Has to stand between ReadBlock and EndStatement: the current token is now the view's closing
    // brace, the end of its list of zones.
    cf.SetInsertPos();
    return EndStatement(cf);
  }
  std::string NewRecordTemplate() const override { return "view \"__name__\" {\n};\n"; }
};

struct ListenOn : HeadDataSet {
  dd::Field list{this, "list"};

 protected:
  bool Parse(Cf& cf) const override {
    // OpenBlock passes over words before the brace, so "listen-on port 53 { any; };" is read too,
    // without its port.
    if (cf.token() != "listen-on" || !OpenBlock(cf) || !cf.Until("}")) return false;
    cf.CacheField(list);
    return true;
  }
  std::string NewRecordTemplate() const override { return "listen-on { __list__ };\n"; }
};

struct NamedConf : AxoCachedConfig<NamedConf> {
  NamedConf()
      : AxoCachedConfig({.marks = "{};",
                         .quotes = "\"",
                         .comments = {{"#", "\n"}, {"//", "\n"}, {"/*", "*/"}},
                         .new_file = axo_file::Attrs(0644)}) {
    Add<ZoneStatement>();
    Add<ViewStatement>();
    Add<ListenOn>();
  }
};

}  // namespace

bool ZoneStatement::IsMaster() const {
  // "primary" is BIND's newer word for a master; "native" is a PowerDNS kind.
  return type.Str() == "master" || type.Str() == "primary" || type.Str() == "native";
}

bool ZoneStatement::IsSlave() const {
  return type.Str() == "slave" || type.Str() == "secondary";
}

bool ZoneStatement::Parse(Cf& cf) const {
  if (cf.token() != "zone" || !cf.Next()) return false;
  cf.CacheField(name);
  return OpenBlock(cf) && ReadBlock(cf, [&] { return ParseOption(cf); }) && EndStatement(cf);
}

bool ZoneStatement::ParseOption(Cf& cf) const {
  // Copied, because Next moves the reader on while the word is still needed.
  const std::string option = cf.token();
  if (option == "type" || option == "file") {
    if (cf.Next()) cf.CacheField(option == "type" ? type : file);
  } else if (option == "masters" || option == "primaries") {
    if (OpenBlock(cf) && cf.Until("}")) cf.CacheField(masters);
  } else {
    return false;
  }
  // Steps onto the ";" of the option, where ReadBlock expects the reader after a word that was
  // taken.
  cf.Next();
  return true;
}

// One line: the set-up scripts carry such lines from one name server to the other.
std::string ZoneStatement::NewRecordTemplate() const {
  // IsSlave looks at the current `type`, so that field must be filled before the template is asked
  // for.
  return std::string(in_view_ ? "\t" : "") + "zone \"__name__\" { type __type__; file \"__file__\";" +
         (IsSlave() ? " masters { __masters__ };" : "") + " };\n";
}

std::string ZoneStatement::KeyVal(const RecordPtr& record) const {
  // "Example.COM." and "example.com" give the same key.
  return DropLastDot(str::Lower(record.Get(name.index())));
}

std::shared_ptr<ZoneStatement> FindStatement(const ZoneId& zone) {
  std::shared_ptr<ZoneStatement> statements;
  if (zone.view == DefaultViewName) {
    statements = NamedConf::Get<ZoneStatement>(zone.server->statements, true);
  } else {
    const std::shared_ptr<ViewStatement> view = NamedConf::Get<ViewStatement>(zone.server->statements, true);
    if (!view->Find(zone.view)) throw axo_err::Missed("dns_view", zone.view);
    // This pointer leads to the member `zones` but shares ownership of the view, which thus lives
    // as long as the caller holds the result.
    statements = {view, &view->zones};
  }
  statements->Find(zone.name);
  return statements;
}

std::string AddressList(const StringVector& addresses) {
  // An empty list gives a lone ";".
  return str::Join(addresses, "; ") + ';';
}

StringVector ReadListenOn(const std::string& path) {
  StringVector elements;
  const auto option = NamedConf::Get<ListenOn>(path, true);
  for (option->First(); !option->Eof(); option->Next()) str::Split(option->list.Str(), ";", elements);
  return elements;
}

}  // namespace tvo_dns
