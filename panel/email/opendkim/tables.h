/*
 * Maps OpenDKIM's two tables onto records of named fields. SigningTable leads from a domain to the
 * name of a key, and KeyTable from that name to domain, selector and file. Parse fills the fields
 * from a line, and the templates lay out new ones.
 */
#pragma once
#include <conf/config.h>

/// The files by which OpenDKIM finds a domain's key. Exim needs neither.
namespace dkim {

/// "SELECTOR._domainkey.DOMAIN DOMAIN:SELECTOR:FILE"
struct KeyValues : HeadDataSet {
  dd::Field key{this, "key"}, domain{this, "domain"}, selector{this, "selector"}, path{this, "path"};

  bool Parse(Cf& cf) const override {
    if (!cf.AtLineStart()) return false;
    // The fields are declared in the order of the columns. A line with fewer than four words is no
    // record.
    for (const dd::Field* field : fields()) {
      if (field != &key && !cf.NextInLine()) return false;
      cf.CacheField(*field);
    }
    return true;
  }
  std::string NewRecordTemplate() const override { return "__key__ __domain__:__selector__:__path__\n"; }
};

struct SignValues : HeadDataSet {
  dd::Field domain{this, "domain"}, key{this, "key"};

  bool Parse(Cf& cf) const override {
    if (!cf.AtLineStart()) return false;
    cf.CacheField(domain);
    cf.NextInLine();
    cf.CacheField(key);
    return true;
  }
  std::string NewRecordTemplate() const override { return "__domain__ __key__\n"; }
};

struct KeyTable : AxoCachedConfig<KeyTable> {
  // With ':' among the blanks, "example.com:dkim:FILE" falls into three words.
  KeyTable() : AxoCachedConfig({.blanks = " :", .new_file = axo_file::Attrs(0644)}) { Add<KeyValues>(); }
};

struct SignTable : AxoCachedConfig<SignTable> {
  SignTable() : AxoCachedConfig({.blanks = " ", .new_file = axo_file::Attrs(0644)}) { Add<SignValues>(); }
  /// Reloads OpenDKIM, and waits for that.
  void AfterSave(const ConfRef&, SaveReason) override;
};

}  // namespace dkim
