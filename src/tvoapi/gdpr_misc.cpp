#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>
#include <tvoapi/gdpr.h>
#include <tvoapi/module.h>
#include <tvoapi/stddb.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>

#include <exception>

namespace {

axo_log::Module logger("core_module", "core");

void SetDefault(axo_db::Field& field, const std::string& value) {
  field.info().has_default = true;
  field.info().default_value = value;
  field.info().nullable = false;
}

}  // namespace

namespace tvo_api::gdpr {

// ---- Tables

DocTypeTable::DocTypeTable() : IdTable("core_gdpr_doc_type"), Name(this, "name", 64) {}

bool DocTypeTable::FindByName(const std::string& name) {
  return DbFind("name=?", name);
}

void AddDocType(const std::string& name) {
  const auto type = GetDb()->Get<DocTypeTable>();
  if (!type->FindByName(name)) type->New();
  type->Name = name;
  type->Post();
}

DocTable::DocTable()
    : IdTable("core_gdpr_doc"),
      Name(this, "name", 255),
      Type(this, "type", "core_gdpr_doc_type", axo_db::ReferenceType::Refuse),
      Url(this, "url", 128),
      DescCondition(this, "desc_condition", 256),
      EntryDate(this, "entry_date"),
      ChangeDate(this, "change_date"),
      Locale(this, "locale", 64),
      NeedAgree(this, "need_agree"),
      ShowAfterAuth(this, "show_after_auth"),
      ShowInWarnings(this, "show_in_warnings"),
      Status(this, "status") {
  SetDefault(Status, "0");
  for (axo_db::Field* field :
       std::initializer_list<axo_db::Field*>{&Name, &Type, &Url, &DescCondition, &EntryDate, &ChangeDate, &Locale,
                                             &NeedAgree, &ShowAfterAuth, &ShowInWarnings, &Status})
    field->SetSaveHistory();
}

ProcessedDocTable::ProcessedDocTable()
    : IdTable("core_gdpr_processed_doc"),
      Doc(this, "doc", "core_gdpr_doc", axo_db::ReferenceType::Cascade),
      UserName(this, "username", 128),
      Accepted(this, "accepted") {
  SetDefault(Accepted, "on");
  AddIndex(axo_db::IndexType::Plain, UserName);
  AddIndex(axo_db::IndexType::Plain, Doc, UserName);
}

JournalTable::JournalTable()
    : IdTable("core_gdpr_journal"),
      ActionObject(this, "action_object", "core_gdpr_doc", axo_db::ReferenceType::Cascade),
      UserName(this, "username", 128),
      ActionType(this, "action_type"),
      Ip(this, "ip", 64),
      ActionDate(this, "action_date"),
      DeletedUser(this, "deleted_user"),
      DeleteDate(this, "delete_date") {
  ActionObject.info().nullable = true;
  AddIndex(axo_db::IndexType::Plain, UserName);
}

// ---- What a user still has to see

axo_db::QueryPtr GetNewGdprDocs(const std::string& user) {
  const auto db = GetDb();
  return db->Query(
      "SELECT d.* FROM core_gdpr_doc d LEFT JOIN core_gdpr_processed_doc pd ON pd.doc = d.id AND pd.username = ?"
      " WHERE d.show_after_auth='on' AND d.status = ? AND d.entry_date <= ?"
      " AND (pd.accepted IS NULL  OR (d.need_agree = 'on' AND IFNULL(pd.accepted, 'off') = 'off'))",
      user, DocTable::InUse, axo_date::Date().AsDate());
}

// ---- The journal

void UpdateJournal(const std::string& names, bool clear_cache) {
  const auto db = GetDb();
  // A row that is marked already keeps the date that it may have.
  if (!names.empty())
    db->Query(
        "UPDATE core_gdpr_journal SET deleted_user='on', delete_date=NULL WHERE deleted_user='off' AND username IN (" +
        names + ")");
  if (clear_cache) db->ClearCache("core_gdpr_journal", axo_db::ClearReason::Updated);
}

void HideDeletedUsersJournal(const StringSet& users) {
  constexpr int Batch = 10;
  const auto db = GetDb();
  try {
    // Read to its end first: the updates change the rows that the query stands on.
    StringVector gone;
    for (auto row = db->Query("SELECT DISTINCT username FROM core_gdpr_journal WHERE deleted_user='off'"); !row->Eof();
         row->Next()) {
      const std::string name = row->AsString("username");
      if (!users.contains(name)) gone.push_back(name);
    }
    std::string names;
    int count = 0;
    for (const auto& name : gone) {
      str::inpl::Append(names, db->Sql("?", name), ", ");
      if (++count % Batch) continue;
      UpdateJournal(names, false);
      names.clear();
    }
    UpdateJournal(names, !gone.empty());
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Error convert gdpr journal: '%s'", e.what());
  }
}

// ---- The start

namespace {

void AddDocTypes() {
  for (const char* lang : {"en", "ru"}) {
    const auto types = GetMessages(lang, "gdpr_doctypes").GetNodes("/messages/msg");
    for (const auto& type : types) AddDocType(type.GetProp("name"));
    if (!types.empty()) return;
  }
}

// Makes a document of an address that an old brand file gives: the privacy policy or the terms of use.
void AddBrandDoc(const axo_xml::XmlNode& setting, const axo_xml::Xml& messages, const std::string& lang) {
  const std::string name = setting.Name();
  const auto type = GetDb()->Get<DocTypeTable>();
  if (!type->FindByName(name == "privacy" ? "msg_doc_type_privacy_policy" : "msg_doc_type_terms_of_use")) return;
  const auto text = [&](const std::string& key) {
    const auto node = messages.GetNode("/messages/msg[@name=" + axo_xml::EscapePropValue(key) + "]");
    return node ? node.Str() : std::string();
  };
  const auto doc = GetDb()->Get<DocTable>();
  doc->New();
  doc->Name = text(name + "_name");
  doc->Type = type->Id;
  doc->Url = setting.Str();
  doc->DescCondition = text(name + "_description");
  doc->EntryDate = axo_date::Date();
  doc->ChangeDate = axo_date::Date();
  doc->Locale = lang;
  doc->Post();
}

// Counts as made even when it fails: a broken file stays broken, and the administrator can enter the documents.
void FixGdprBrand() {
  const Fix fix("fix_QERN-304_gdpr_brand", true);
  if (!fix) return;
  const std::string path = "etc/brand_settings.xml";
  try {
    if (!axo_file::Exists(path)) return;
    const std::string lang = GetDefaultLang();
    const auto messages = GetMessages(lang, "gdpr_brand.fix");
    const axo_xml::XmlFile brand(path);
    for (const auto& setting : brand.GetNodes("/doc/brand[@manager=" + axo_xml::EscapePropValue(GetAxoName()) +
                                              " or not(@manager)]/params/*"))
      if (setting.Name() == "privacy" || setting.Name() == "conditions") AddBrandDoc(setting, messages, lang);
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Cant convert brand privacy settings: %s", e.what());
  }
}

TVO_MODULE(gdpr_misc, "axo:last") {
  const auto db = GetDb();
  db->Register<DocTypeTable>();
  db->Register<DocTable>();
  db->Register<JournalTable>();
  db->Register<ProcessedDocTable>();
  AddDocTypes();
  FixGdprBrand();
}

}  // namespace
}  // namespace tvo_api::gdpr
