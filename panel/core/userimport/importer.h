#pragma once
#include <backup_common/kit/arrival.h>
#include <libaxo/axoclient.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>
#include <tvoapi/session.h>
#include <userimport/transport/source.h>

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// What all importers have in common. One of them moves users in from another server: it reads what they have there,
/// plans a call of this panel for each object, runs these steps, and leaves files and databases to sbin/userimport.
namespace tvopriv_action_userimport {

using tvo_api::Session;

extern axo_log::Module logger;

/// This panel, called as its administrator.
axo_client::Local Panel();

/// How an object kind fared.
struct ImportStat {
  int success = 0;
  int errors = 0;
  int skipped = 0;
};

/// The same in words.
struct StatInfo {
  std::string title, created, errors, skipped;
};

/// An error's text for an administrator.
std::string GetError(const axo_err::Error& error, const std::string& lang, const std::string& msg_name = "msgerror");

/// Of a user of this server.
std::string GetUserHomeDir(const std::string& user);

/// What a form of this panel lets choose for a field.
StringSet Choices(const axo_xml::Xml& form, const std::string& field);

using backup2::InAscii;

class AbstractImporterAction;

class AbstractImporter {
 public:
  explicit AbstractImporter(const std::string& type) : import_type_(type) {}
  AbstractImporter(const AbstractImporter&) = delete;
  virtual ~AbstractImporter() = default;

  virtual void CheckAccess(Session& ses) = 0;
  virtual void PrepareForm(Session& ses) = 0;
  /// Refuses what can't be done, before anything is.
  virtual void ValidateForm(Session& ses) = 0;
  virtual void DoImport(Session& ses) = 0;
  /// The addresses of this server that take the place of those.
  virtual std::string GetIpList(std::string sources, const std::string& separator) = 0;

  std::shared_ptr<ImportStat>& GetStatPtr(const std::string& kind);
  void PushError(const axo_err::Error& error);
  /// Turns the statistics into words.
  void SaveStat();
  /// One column of this panel's list by another, over all owners: of a cell that shows something else than the panel's
  /// own key, the key. The list of a kind is read once in a run, and knows what the run has made since.
  const StringMap& GetLocalList(const std::string& func, const std::string& key_field,
                                const std::string& value_field) const;
  /// A step has called the function.
  void Done(const std::string& func, const StringMap& params);

  void Plan(std::shared_ptr<AbstractImporterAction> step) { steps_.push_back(std::move(step)); }
  /// Runs what is planned, whatever becomes of each step.
  void RunSteps();

  void set_lang(const std::string& lang) { lang_ = lang; }
  const std::string& import_type() const { return import_type_; }
  const StringVector& errors() const { return errors_; }
  const std::vector<StatInfo>& report() const { return report_; }

 protected:
  std::string import_type_;
  std::string lang_;
  StringVector errors_;
  std::vector<StatInfo> report_;
  std::vector<std::shared_ptr<AbstractImporterAction>> steps_;
  std::map<std::string, std::shared_ptr<ImportStat>> stats_;

 private:
  mutable std::map<std::string, StringMap> lists_;
};

/// A step of an import. One that fails is told of and stops nothing.
class AbstractImporterAction {
 public:
  /// What stands before its failure: with the type "warning" only in the log.
  struct Trouble {
    std::string type, object, value;
  };
  /// Without statistics it isn't counted.
  AbstractImporterAction(AbstractImporter* owner, const std::shared_ptr<ImportStat>& stat, const Trouble& trouble)
      : owner_(owner), stat_(stat), trouble_(trouble) {}
  virtual ~AbstractImporterAction() = default;

  bool Execute();

 protected:
  virtual void DoExecute() = 0;

  AbstractImporter* owner_;
  std::shared_ptr<ImportStat> stat_;
  Trouble trouble_;
};

/// A call of a function of this panel, for the caller unless the parameters name another user.
class IAInternal : public AbstractImporterAction {
 public:
  IAInternal(AbstractImporter* owner, const std::shared_ptr<ImportStat>& stat, Session& session,
             const std::string& func, const StringMap& params, const std::string& err_type,
             const std::string& err_object, const std::string& err_value);

 protected:
  void DoExecute() override;
  /// Gives the object what it has given up for a change that was refused. A failure is only logged: the refusal tells
  /// why.
  static void TakeBack(const std::string& func, StringMap former);

  StringMap params_;

 private:
  std::string func_;
  std::string query_;
};

class ImportCommonTools : public AbstractImporter {
 public:
  using AbstractImporter::AbstractImporter;

  /// Sites that are here: of this user they are skipped, or replaced where they stand, those of others are left alone.
  /// The first field names the site. Adds to `skip` those for which nothing may be made.
  void DeleteWWW(Session& ses, axo_xml::XPath& sites, const std::string& name_field, StringSet& skip);
  /// Wherever the text names the one folder, it names the other afterwards. The node may be an empty one.
  static void MovePath(const axo_xml::XmlNode& text, const std::string& from, const std::string& to);
  /// The keys of the records that the user's zones have here.
  void GetLocalDNSKeyMap(std::map<std::string, StringSet>& keys) const;

 protected:
  void ReadMode(const Session& ses);
  /// Plans a call for the current user's objects.
  void Call(Session& ses, const char* stat, const std::string& func, const StringMap& params, const std::string& object,
            const std::string& value);
  /// The same for a site; one to be replaced is changed in its place, and loses what it held. An alias that is somebody
  /// else's here doesn't cost the site.
  void MakeSite(Session& ses, const StringMap& params, const std::string& name);
  /// Plans that an object which rests at the source rests here too. The user's own suspension is no reason: what was
  /// made like that would wake with him.
  void Rest(Session& ses, const axo_xml::XmlNode& source, const std::string& list, const StringMap& key);
  /// An object of the source whose name may be taken here.
  struct Known {
    const char* what;  // for the log
    std::string name;
    std::string owner;  // of the one here; empty when there is none
    const char* stat;
    const char *alien_object, *delete_object;
    const char* deletes;  // the function that takes it away, or out of the way; none for what is changed in its place
    StringMap key;
  };
  /// Whether it is to be made: another user's stays as it is, which is an error; the user's own is skipped, or deleted
  /// before.
  bool MayMake(Session& ses, const Known& known);
  /// The same for a mail domain. The user's own is changed in its place: as a new one it might be refused.
  bool MayMakeMailDomain(Session& ses, const std::string& name, const std::string& id, const std::string& owner);
  /// Plans one, or that change of it. When that is refused it keeps its certificate and the key that signs its mail.
  void MakeMailDomain(Session& ses, const StringMap& params, const std::string& name);
  /// Plans that the boxes of a replaced one give up their aliases to those of the source. They stay, for as new ones they
  /// might be refused, and their letters be lost. Boxes that the source hasn't keep all: somebody may have made them
  /// since.
  void FreeAliasesHere(Session& ses, const std::string& id, const StringSet& names);
  /// The addresses at which this panel reaches the server that an administrator empties; an archive has none.
  virtual StringVector OldServer(const Session&) const { return {}; }
  /// Plans the zones that this panel hasn't, by the source's key and the parameters for each. Replaced, the user's own
  /// stand and get the source's addresses and records: as new ones they might be refused.
  void PlanZones(Session& ses, const axo_xml::XPath& domains,
                 const std::function<std::string(const axo_xml::XmlNode&)>& key_of,
                 const std::function<StringMap(const axo_xml::XmlNode&)>& params_of);

  void PlanFtp(Session& ses, const axo_xml::XPath& accounts,
               const std::function<StringMap(const axo_xml::XmlNode&)>& params_of);
  /// Names of the current user's that are here.
  StringSet OwnCertificates() const;
  bool HasBox(const std::string& domain_id, const std::string& name, const std::string& domain) const;
  /// Tells of a database's users whose names are longer than there is room.
  void TellLongNames(const std::string& database, const axo_xml::Xml& users, long room);
  /// Whether this server has the function that keeps such objects. Tells of software that isn't there.
  bool Knows(const std::string& func);

  /// Plans the records for zones that are here by now. In place of the other server's addresses they get this one's.
  void PlanRecords(Session& ses, const axo_xml::XPath& records, const StringSet& source_addresses);

  bool skip_ = false;
  bool replace_ = false;
  std::string user_;
  bool keeps_settings_ = false;  // he was here before, and loses nothing
  StringSet kept_zones_;         // of the user, from before this import
  StringMap signed_zones_;       // of the source, whose keys are to come, with their names
  StringMap replaced_sites_;     // of the user, with the certificates that they have given up for it
  std::string source_file_;      // what is being read; it may lie in a site that is replaced
  const StringSet exclude_records_ = {"a", "aaaa", "cname", "mx", "txt"};
};

/// What a record is known by: its type, for texts their "v=" word, and its owner.
std::string DnsKey(const std::string& type, const std::string& text, const std::string& name);

/// By what a source with this version knows a zone.
std::string ZoneId(const axo_xml::XmlNode& domain);

/// SPF rules that name the other server name this one's address of the domain instead.
std::string ReplaceIps(const std::string& text, const std::string& domain, const StringSet& source_addresses);

/// How long names of database users may be here, by the source's word for the server's kind.
void GetUNameLenMap(Session& ses, std::map<std::string, unsigned long>& table, const std::string& import_type);

/// The converters for sources with the previous version.
class ImportAxo4Tools : public virtual ImportCommonTools {
 public:
  void PrepareDNS(Session& ses, axo_xml::XPath& domains, const StringSet& name_servers);
  /// Once the zones are made. The addresses stand between blanks.
  void ImportDNSRecords(Session& ses, axo_xml::XPath& records, const std::string& source_addresses);
  void PrepareWWW(Session& ses, axo_xml::XPath& sites, const StringSet& skip, const StringSet& certs);
  void PrepareWWWRedirect(Session& ses, axo_xml::XPath& redirects, axo_xml::XPath& sites, const StringSet& skip);
  void PrepareWWWErrPage(Session& ses, axo_xml::XPath& error_pages, axo_xml::XPath& sites, const StringSet& skip);
  void PrepareSSL(Session& ses, axo_xml::XPath& certs, StringSet& known);
  /// Tells to whom the mail domains belong that stay as they were here before.
  void PrepareEmailDom(Session& ses, axo_xml::XPath& domains, StringMap& known);
  /// Groups are boxes that only forward. Adds where each new box's mail lies at the source, and all such places.
  void PrepareEmailBox(Session& ses, axo_xml::XPath& boxes, StringMap& homes, StringVector& files,
                       const StringMap& domains);
  void PrepareFtp(Session& ses, axo_xml::XPath& accounts);
  void PrepareCron(Session& ses, axo_xml::XPath& jobs);

 protected:
  /// False when a site with PHP has to go without.
  static bool SetPhpMode(StringMap& params, const axo_xml::XmlNode& site, const StringSet& modes,
                         const std::string& site_name);
  static void SetLogParams(StringMap& params, const axo_xml::XmlNode& site, const StringSet& analyzers);
  /// Appends a mail group to the boxes.
  struct Group {
    std::string address, name, domain, members;
  };
  static void AddGroup(const axo_xml::XmlNode& boxes, const char* element, const Group& group);

 private:
  /// Has a free certificate renewed, for the names that the site has.
  void PlanRenewal(Session& ses, const std::string& cert, const std::string& site, const std::string& aliases);

  StringSet free_;      // certificates of the current user's that this run stores
  StringSet replaced_;  // his mail domains that are changed in their place
};

/// What importers from another server add: its panel.
class ImportRemoteTools {
 public:
  ImportRemoteTools(AbstractImporter* importer, const Session& ses);

  /// Logs in there as the administrator that the form names.
  std::string GetAuthID(Session& ses) const;
  /// An answer without anything in it when the query fails, which is told of.
  axo_xml::Xml TryRemoteQuery(const std::string& auth_id, const std::string& query, const std::string& missed_key);

 protected:
  /// How the form's administrator gets into the server.
  userimport::Login LoginOf(const Session& ses) const;

  AbstractImporter* importer_;
  std::string url_;
};

/// Makes the importer for a type of import. Throws axo_err::Value for a type that has none.
std::unique_ptr<AbstractImporter> MakeImporter(const std::string& type, const Session& ses);

}  // namespace tvopriv_action_userimport
