/*
 * Writes an owner's changed PHP settings as lines of text and, on a restore, sends each line to
 * phpconf.edit. A line is a URL-encoded query with the version as plid, the setting as elid and a
 * value for each mode that differs from its default. The restore takes only these names from it,
 * so both actions must agree on them and on Modes.
 */
#include <core/backup/old_part.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <web/backup/restore.h>

#include <exception>

namespace tvopriv_web_backup {
namespace {

using tvo_api::Session;

/// For all ways in which PHP runs, or one of them.
const char* const Modes[] = {"", "apache_", "cgi_", "fpm_"};

/// A line for each setting, as the query that makes it.
struct ActionPhpDump : tvo_api::Action {
  ActionPhpDump() : Action("phpconf.dump", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    const auto list = [&ses](const char* func, const std::string& elid) {
      return tvo_api::InternalCall(func, StringMap{{"su", ses.Param("owner")}, {"all_rights", "on"}, {"elid", elid}});
    };
    std::string lines;
    const auto versions = list("phpversions", "");
    for (const auto& version : versions.GetNodes("/doc/elem/key")) {
      const auto settings = list("phpconf", version.Str());
      for (const auto& row : settings.GetNodes("/doc/elem[available='yes' and show_default_button='on']")) {
        std::string line = "plid=" + str::url::Encode(version.Str()) + "&elid=" + str::url::Encode(row.Text("name"));
        // If only apache_default is "no", the line ends in "&apache_value=..." and the restore
        // sends no value for the other modes.
        for (const std::string mode : Modes)
          if (row.Text(mode + "default") == "no")
            line += "&" + mode + "value=" + str::url::Encode(row.Text(mode + "value"));
        str::inpl::Append(lines, line, "\n");
      }
    }
    ses.NewNode("data");
    ses.AddChildNode("settings", lines);
  }
};

struct ActionPhpRestore : tvo_api::Action {
  ActionPhpRestore() : Action("restore.phpconf", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    backup2::OldPart part(ses);
    std::exception_ptr failure;
    for (const auto& line : str::Split<StringVector>(ses.Param("settings"), "\n")) {
      StringMap saved, setting{{"sok", "ok"}};
      // Decoding follows the split, so an "&" inside a value, saved as %26, doesn't cut it in two.
      str::Split(line, "&", saved);
      const auto take = [&](const std::string& name) {
        if (saved.contains(name)) setting[name] = str::url::Decode(saved[name]);
      };
      take("plid");
      take("elid");
      for (const std::string mode : Modes) take(mode + "value");
      try {
        part.Send("phpconf.edit", setting);
      } catch (const axo_err::Error&) {  // this server may lack that version, and have the others
        failure = std::current_exception();
      }
    }
    // Reported only after all lines were tried: if the second of three fails, the third is still
    // sent. Of several failures the last is thrown.
    if (failure) std::rethrow_exception(failure);
  }
};

}  // namespace

void MakePhpBackup() {
  new ActionPhpDump;
  new ActionPhpRestore;
}

}  // namespace tvopriv_web_backup
