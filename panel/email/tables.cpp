/*
 * Defines the columns, keys and defaults of the mail tables. Cascading references lead from the
 * user to the domain, to the box and on to its names, automatic answer, options and filters, so
 * deleting a row takes those below with it. Unique indexes keep out duplicates in tables with an
 * id of their own. Options and properties are keyed by owner and name together, and their methods
 * look for the row before they write.
 */
#include <email/tables.h>
#include <libaxo/axostr.h>
#include <tvodb/tvodb.h>

namespace tvo_db {
namespace {

using axo_db::IndexType;

constexpr auto Cascade = axo_db::ReferenceType::Cascade;

// Rows that give no value for the column get this one, and NULL is refused, so queries need not
// allow for it.
void StartsAs(axo_db::Field& field, const char* value) {
  field.info().default_value = value;
  field.info().has_default = true;
  field.info().nullable = false;
}

}  // namespace

EmailDomainTable::EmailDomainTable()
    : IdTable("emaildomain"),
      Name(this, "name"),
      User(this, "users", "users", Cascade),
      DefAction(this, "defaction", 32),
      RedirVal(this, "redirval", 320),
      IpSrc(this, "ipsrc", 64),
      Active(this, "active"),
      IntSuspend(this, "int_suspend"),
      Secure(this, "secure"),
      SslName(this, "ssl_name", 255),
      SecureAlias(this, "secure_alias", 255),
      Tag(this, "tag") {
  AddIndex(IndexType::Unique, Name);
  Name.SetIndexIt();
  StartsAs(DefAction, "error");
  StartsAs(Active, "on");
  StartsAs(Tag, "0");  // NULL would differ from no tag
}

EmailTable::EmailTable()
    : IdTable("email"),
      Name(this, "name", 64),
      Domain(this, "domain", "emaildomain", Cascade),
      Passwd(this, "passwd", GetPrivateKey()),
      MaxSize(this, "maxsize"),
      Used(this, "used"),
      Path(this, "path", 1024),
      Active(this, "active"),
      DontSave(this, "dontsave"),
      Note(this, "note"),
      Tag(this, "tag") {
  // The name is unique only within its domain: "ann" may stand in two domains, but not twice in
  // one.
  AddIndex(IndexType::Unique, Domain, Name);
  Name.SetGlobalSearchIndex();
  StartsAs(MaxSize, "0");
  StartsAs(Used, "0");
  StartsAs(Active, "on");
  StartsAs(Tag, "0");
}

EmailNamesTable::EmailNamesTable(const std::string& table)
    : IdTable(table), Name(this, "name", 320), Email(this, "email", Cascade) {
  // Two boxes may have the same name or address here; only the same one twice for one box is
  // refused.
  AddIndex(IndexType::Unique, Email, Name);
}

EmailResponderTable::EmailResponderTable()
    : CustomTable("email_responder"),
      Email(this, "email", Cascade),
      Enable(this, "arenable"),
      Subject(this, "arsubj"),
      Body(this, "arbody") {
  Email.info().primary = true;
}

OptionsTable::OptionsTable(const std::string& table, const std::string& column, const std::string& owners)
    : CustomTable(table), Owner(this, column, owners, Cascade), Option(this, "option", 64) {
  // Both columns together are the key, which Find writes as one text: option "dkim" of owner 12 is
  // "12,dkim".
  Owner.info().primary = Option.info().primary = true;
}

bool OptionsTable::Find(const std::string& owner_id, const std::string& option) {
  return CustomTable::Find(owner_id + "," + option);
}

void OptionsTable::Insert(const std::string& owner_id, const std::string& option) {
  if (Find(owner_id, option)) return;
  New();
  Owner.Set(owner_id);
  Option = option;
  Post();
}

EmailDomainProps::EmailDomainProps()
    : CustomTable("emaildomain_props"),
      Domain(this, "domain", "emaildomain", Cascade),
      Name(this, "name", 64),
      Value(this, "value", 255) {
  Domain.info().primary = Name.info().primary = true;
}

void EmailDomainProps::Set(int domain, const std::string& name, const std::string& value) {
  // Find has made an existing row current, so only its value is replaced. Otherwise a new row gets
  // its key first.
  if (!Find(str::Str(domain) + "," + name)) {
    New();
    Domain = domain;
    Name = name;
  }
  Value = value;
  Post();
}

EmailFilterTable::EmailFilterTable()
    : IdTable("emailfilter"),
      Email(this, "email", Cascade),
      Name(this, "name", 255),
      AllAny(this, "allany", 16),
      Active(this, "active"),
      Tag(this, "tag"),
      Pos(this, "pos"),
      Rule(this, "rule") {
  AddIndex(IndexType::Unique, Email, Name);
  StartsAs(Active, "on");
}

}  // namespace tvo_db
