/*
 * Keeps sessions in two database tables, one row for each session and one for each of its named
 * values. Loading joins the two and rebuilds the sessions from the sorted rows. After that only
 * changes are written: a new session goes in whole within one transaction, a used one gets a new
 * time, and a removed one loses its main row, with its values left to the foreign key.
 */
#include <libaxo/axostr.h>
#include <libaxo/db/table.h>
#include <tvoapi/auth/store.h>
#include <tvoapi/stddb.h>

namespace tvo_api::security {
namespace {

struct TableSession : axo_db::CustomTable {
  TableSession()
      : CustomTable("core_session"),
        Id(this, "id", 24),
        Name(this, "name", 255),
        Ip(this, "ip", 255),
        Method(this, "method", 255),
        Atime(this, "atime"),
        Level(this, "level"),
        ShortSes(this, "short_ses") {
    Id.info().primary = true;
    Id.info().nullable = false;
    ShortSes.info().nullable = false;
    ShortSes.info().has_default = true;
    // The same text that Load compares with, so a row inserted without this column is read as a
    // short session.
    ShortSes.info().default_value = "on";
    AddIndex(axo_db::IndexType::Plain, Name);
  }

  axo_db::StringField Id, Name, Ip, Method;
  axo_db::LongField Atime;
  axo_db::IntField Level;
  axo_db::BoolField ShortSes;
};

struct TableSessionExt : axo_db::CustomTable {
  TableSessionExt()
      : CustomTable("core_session_ext"),
        Session(this, "core_session", 24),
        Name(this, "ext_name", 255),
        Value(this, "ext_value") {
    // Both columns together form the key: a session has at most one value under a name, while many
    // sessions can share that name.
    for (axo_db::Field* key : {&Session, &Name}) {
      key->info().primary = true;
      key->info().nullable = false;
    }
    Session.info().ref_table = "core_session";
    Session.info().ref_field = "id";
    // Removed relies on this, as it deletes from core_session alone.
    Session.info().on_delete = Session.info().on_update = axo_db::ReferenceType::Cascade;
  }

  axo_db::StringField Session, Name;
  axo_db::TextField Value;
};

/// On connections of its own: a login must not depend on what becomes of the request that made it.
class Tables : public Storage {
 public:
  // The comma operator runs from left to right, so both tables are registered, the referenced one
  // first, before the parameters are taken for db_.
  Tables() : db_((GetDb()->Register<TableSession>(), GetDb()->Register<TableSessionExt>(), GetDb()->params())) {}

  void Load(const std::function<void(std::shared_ptr<Data>)>& add) override {
    std::shared_ptr<Data> session;
    const auto rows = db_.GetConnection()->Query(
        "SELECT ses.id, ses.name, ses.ip, ses.method, ses.atime, ses.level, ses.short_ses, ext.ext_name, ext.ext_value"
        " FROM core_session ses JOIN core_session_ext ext ON ses.id=ext.core_session ORDER BY ses.id");
    for (; !rows->Eof(); rows->Next()) {
      const std::string id = rows->AsString("id");
      // A new id ends the session before it, which works only because the query sorts by id. Rows
      // a, a, b add a at the third row and b after the loop.
      if (!session || session->id != id) {
        if (session) add(session);
        session = std::make_shared<Data>();
        session->id = id;
        session->name = rows->AsString("name");
        session->ip = rows->AsString("ip");
        session->method = rows->AsString("method");
        // The table holds a single time, so both start from it.
        session->atime = session->last_used = rows->AsLong("atime");
        session->level = rows->AsInt("level");
        session->short_ses = rows->AsString("short_ses") == "on";
      }
      const std::string name = rows->AsString("ext_name");
      const std::string value = rows->AsString("ext_value");
      session->ext.Set(name, value);
      // The ranges aren't stored in parsed form, but derived again from their text.
      if (name == "allowed_ip_ranges") SetAllowedRanges(*session, value);
    }
    // No further id follows the last session to hand it over; without rows there is none.
    if (session) add(session);
  }

  void Added(const Sessions&, const Data& session) override {
    auto& db = *db_.GetConnection();
    // The session's row comes first because its values refer to it. If an insert fails, neither
    // stays and the caller gets the exception.
    db.Begin();
    try {
      db.Query("INSERT INTO core_session (id, method, ip, name, level, short_ses, atime) VALUES(?,?,?,?,?,?,?)",
               session.id, session.method, session.ip, session.name, str::Str(session.level),
               str::OnOff(session.short_ses), str::Str(session.last_used));
      for (const auto& [name, value] : session.ext.All())
        db.Query("INSERT INTO core_session_ext (core_session, ext_name, ext_value) VALUES(?,?,?)", session.id, name,
                 value);
    } catch (...) {
      db.Rollback();
      throw;
    }
    db.Commit();
  }

  // An id whose row is gone matches nothing, so a late update doesn't bring back a removed
  // session.
  void Touched(const Sessions&, const std::vector<std::shared_ptr<Data>>& touched) override {
    for (const auto& session : touched)
      db_.GetConnection()->Query("UPDATE core_session SET atime=? WHERE id=?", str::Str(session->atime), session->id);
  }

  void Removed(const Sessions&, const StringVector& ids) override {
    for (const auto& id : ids) db_.GetConnection()->Query("DELETE FROM core_session WHERE id=?", id);
  }

 private:
  axo_db::TConnection db_;
};

}  // namespace

std::unique_ptr<Storage> TableStorage() {
  return std::make_unique<Tables>();
}

}  // namespace tvo_api::security
