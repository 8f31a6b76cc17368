#pragma once
#include <template/template.h>
#include <tvocommonbase/reloader.h>

#include <string>

/// How a site's file gets into a web server. It is the same for all of them: the text is merged into a temporary file,
/// whose path travels with the request so that other hooks can add to it; the last hook moves it into place, has the
/// server test it, and leaves the reload to the commit. Every change is a job.
///
/// The file that the server reads is the *live* one. While a site is suspended, that is a stand-in which shows a
/// notice, and the real one is *parked* in the panel's folder for the owner.
namespace web {

/// To be called before anything that a web server or PHP-FPM reads is changed. From then until the transaction has
/// ended, no other request changes such files and no reload begins: a server never loads what was not tested.
void LockConfig();
/// Waits for the end of a reload, and locks nothing. To be called before the first row is written: a request that waits
/// in LockConfig holds up everybody's changes.
void AwaitReload();
/// A line of the shell that waits for that lock, and holds it while it runs.
std::string Locked(const std::string& command);

/// A reloader that waits for that lock, and doesn't restart a server whose `test` fails: it would stay down.
class WebRestart : public reloader::Reloader {
 public:
  WebRestart(const std::string& group, const std::string& name, const std::string& soft_command,
             const std::string& hard_command, const std::string& test);
};

/// One kind of web server. NAME below is its `name`: it has the path setting NAME-vhosts, the reloader NAME.restart and
/// the field NAME_data of the plain form, and its temporary files travel in the internal parameters tmp_NAME_base_path
/// and tmp_NAME_suspend_path.
///
/// The site is the request's: its parameters `owner` and `elid` (`name` when it is new), and the internal `owner`.
struct WebServer {
  using Session = tvo_api::Session;

  const char* name;
  const char* syntax;            // the template engine's word
  const char* extension;         // of its site files
  const char* suspend_template;  // of the stand-in
  const char* templates;         // how the names of its templates begin
  /// Tests the whole configuration, in which that file has changed. Throws the error "web", "configtest".
  void (*test)(const std::string& file);

  /// For the constructor of the server's module: makes the hooks and the repair that the operations below rely on.
  void Register() const;

  std::string LiveFile(Session& ses) const;
  std::string ParkedFile(Session& ses) const;
  /// The parked one of a suspended site, else the live one.
  std::string RealFile(Session& ses) const;

  /// The site's real configuration, wherever it lies, also where a change of the servers or of the owner has kept it;
  /// empty when it has none. Takes the lock.
  ///
  /// A change of the owner is a deletion with "webreconfigure" and a save. Both have the old one's name as the internal
  /// parameter handed_from; with "without_kept" the save begins a new file.
  std::string ReadConfig(Session& ses) const;
  axo_template::ParserTemplate Parser(const std::string& text) const;

  /// A new file with that text. What is left of it goes when the transaction ends.
  std::string WriteTmpFile(const std::string& text, const std::string& site) const;
  /// Moves a temporary file in place of another file; nothing when it is missing. Where the server reads that file, it
  /// is tested and a reload queued.
  void Finish(const std::string& tmp, const std::string& target) const;
  void ReloadOnCommit() const;

  /// A save: leaves the parser's text, and for a disabled site a stand-in from the same values, in temporary files.
  void StageEdit(Session& ses, const axo_template::ParserTemplate& parser) const;
  /// Puts them in place. Nothing when none was staged.
  void FinishEdit(Session& ses) const;

  /// The file into which an error page, a redirect or a protected folder of the site `plid` is merged: the one that a
  /// running save of the site has staged, else the `stored` one. Empty when that is missing, or when the site is about
  /// to go. Takes the lock.
  std::string ChildTarget(Session& ses, std::string (*stored)(Session&, const std::string& site)) const;
  /// Puts the merged text in its place. A staged file is tested with its save, those of a group at its end.
  void FinishChild(Session& ses, const std::string& tmp, const std::string& target) const;

  /// Parks the real file and leaves a stand-in from these values in a temporary file. False, and nothing done, for a
  /// site that has no file on this server.
  bool StageSuspend(Session& ses, const axo_template::ParserTemplate& values) const;
  /// Puts it in place; false when none was staged.
  bool FinishSuspend(Session& ses) const;
  /// Puts the parked file back. Without one the stand-in goes, and the reply asks for a new save of the site.
  void Resume(Session& ses) const;

  /// Replaces the real file by the text of the plain form. Nothing is tested: a save of the site must follow, which
  /// merges the settings into it. Throws axo_err::Value for an empty text.
  void SavePlain(Session& ses) const;

  /// The site's real configuration if an administrator has written into it, else nothing. Locks nothing.
  std::string OwnText(Session& ses) const;

  /// Removes both files, and the owner's folder with its last one: true when that is gone. Queues no reload.
  bool Remove(Session& ses) const;
};

/// `certbot --apache` makes a file for a site without HTTPS, whose name is that of the site's with this ending.
inline constexpr char CertbotsEnding[] = "-le-ssl.conf";

/// What a site's configuration says of its old owner's home and PHP, said of the new one's.
std::string ForNewOwner(const std::string& text, const std::string& old_owner, const std::string& new_owner);

/// Merges a template of etc/templates/default, or the administrator's own in its place, with the values set so far. A
/// missing one is empty.
void ApplyTemplate(axo_template::ParserTemplate& parser, const std::string& name);

/// The first name in a folder that doesn't begin with a dot; empty when there is none, or no folder.
std::string FirstVisibleEntry(const std::string& folder);

}  // namespace web
