#include "open_doors.h"

#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>

namespace tvo_features {
namespace {

/// Tells which files this command finds, until it finds none.
void TellOfFiles(const char* type, const char* name, const StringVector& search) {
  const std::string files = str::Trim(axo_proc::Execute(search, axo_proc::Execute::OutPipe).Str());
  if (files.empty())
    tvo_api::DeleteProblem(type, name);
  else
    tvo_api::RegisterProblem(type, name, tvo_api::ProblemError, 0)
        .add_param("files", str::Replace(files, "\n", ", "))
        .Post();
}

/// Of those that have such a line. Among the places stands how grep is to read it.
void TellOfLines(const char* type, const char* name, const StringVector& places, const std::string& line) {
  StringVector search = {"grep", "-rsl", "-e", line};
  search.insert(search.end(), places.begin(), places.end());
  TellOfFiles(type, name, search);
}

/// Of root's own jobs and scripts that have it, by grep with these options.
void TellOfScripts(const char* type, const char* name, const std::string& options, const std::string& text) {
  StringVector search = str::Words(
      "find /etc/crontab /etc/cron.d /etc/cron.hourly /etc/cron.daily /etc/cron.weekly /root /usr/local/bin "
      "/usr/local/sbin /var/spool/cron/crontabs/root -maxdepth 2 -type f -size -64k ! -name .* "
      "( -path /etc/* -o -path /var/* -o -perm /111 -o -name *.sh ) -exec grep " +  // no notes
      options);
  search.insert(search.end(), {text, "{}", "+"});
  TellOfFiles(type, name, search);
}

// Guides for a forgotten password have people write one of these words, and to take it out again is forgotten in turn: no
// program on this server needs a password any more to do all that an administrator of the databases does.
void LookForOpenDatabases() {
  const std::string blank = "[[:blank:]]+", word = "[^[:blank:]]+" + blank;
  const std::string here = "((127[.]|::1|0[.]0|::/0|localhost|samehost|all)[^[:blank:]]*" + blank + ")?";
  TellOfLines("feature_open", "databases",
              {"-E", "--include=pg_hba.conf", "--include=*.cnf", "/etc/postgresql", "/etc/mysql"},
              "^[[:blank:]]*((local|host[a-z]*)" + blank + word + "(all|postgres)" + blank + here +
                  "trust|skip.grant.tables)[[:blank:]]*(#|$)");
}

// Laravel's guide has Supervisor write a log into the application's folder, others have systemd read its settings
// there, or nginx what a plug-in writes. All of them do so as root, whoever the program runs as, and follow its owner's
// links. So does certbot where it proves a name there. And many put the lines for Cron, as applications tell them, into
// root's table, or have it dump a database there.
void LookForFilesInHomes() {
  const std::string blank = "[[:blank:]]+", word = "[^[:blank:]]+" + blank;
  const std::string homes = axo_cf::GetPath("DefaultHomeDir"), home = homes + "/[^/[:blank:]]+/data/";
  const std::string setting = "([Ii]nclude[A-Za-z]*|std(out|err)_logfile[[:blank:]]*=|EnvironmentFile=|"
                              "Standard(Output|Error)=[a-z]+:|auto_(ap|pre)pend_file[[:blank:]]*=|"
                              "webroot_path[[:blank:]]*=)[-\"'[:blank:]]*" +
                              home;
  const std::string time = "(@[a-z]+|[0-9*/,-]+(" + blank + "[^[:blank:]]+){4})" + blank + "(root" + blank + ")?";
  const std::string program = "([^[:blank:]]*/)?(php|python|node|bash|sh|wp|git|composer|npm)[0-9.]*" + blank + "(-" +
                              word + ")*";
  const std::string job = "(" + program + ")?" + home + "|cd" + blank + home + "[^;&]*[;&]+[[:blank:]]*" + program +
                          "|([^[:blank:]]*/)?(mysql|mariadb-|pg_)dump[^;&]*>[[:blank:]]*" + home;
  TellOfLines("feature_homes", "root",
              {"-E", "/etc/apache2", "/etc/cron.d", "/etc/crontab", "/etc/letsencrypt/renewal", "/etc/nginx", "/etc/php",
               "/etc/supervisor", "/etc/systemd/system", "/var/spool/cron/crontabs/root"},
              "^[[:blank:]]*(" + setting + "|" + time + "(" + job + "))");
  // The whole file is one line here: what names no user runs as root.
  TellOfLines("feature_homes", "service",
              {"-zP", "--exclude-dir=*.service.d", "/etc/supervisor", "/etc/systemd/system"},
              "(?s)^(?!.*\\n[Uu]ser *=).*\\n(ExecStart|WorkingDirectory|command|directory) *=[-@ ]*(" + program + ")?" +
                  home);
  // Nor does logrotate work as anybody else than root without such a line.
  TellOfLines("feature_homes", "logs", {"-zP", "/etc/logrotate.d"},
              "(?s)^(?!.*\\n\\s*su\\s)(.*\\n)?[^#\\n]*" + home);
  // WordPress' own program refuses to run a site's code as root unless it is told to, as where it renews all sites.
  TellOfScripts("feature_homes", "wp", "-slIzP",
                "(?s)^(?=.*" + homes + "/(?!html\\b))(.*\\n)?[^#\\n]*\\bwp\\s[^\\n]*--allow-root");
  // For "node", where a user has installed it for himself, and for what an application has for nginx or Supervisor.
  TellOfFiles("feature_homes", "program",
              {"find", "/etc", "/usr/local/bin", "/usr/local/sbin", "/usr/bin", "-lname", homes + "/*/data/*"});
}

// What an administrator's own job saves each night is open to all, as a shell makes files. So this looks as a customer
// does, who reaches no home. Whoever can write to a folder, as in /tmp, could name any file there.
void LookForOpenBackups() {
  TellOfFiles("feature_readable", "backups",
              str::Words("nice -n 19 timeout -s KILL 60 setpriv --reuid 65533 --regid 65533 --groups axosecure "
                         "find / -maxdepth 4 ( -path /dev -o -path /proc -o -path /run -o -path /snap -o -path /sys "
                         "-o -path /tmp -o -path /usr -o -path /var/[!b]* ) -prune -o "
                         "-type f ( -name *.sql.[bgxz]* -o -path *backup*.sql ) -readable -print -quit"));
}

// For MariaDB to show a view it computes what is constant there, also by a customer's function, which can then run with
// all rights of whoever looks: a dump does, as an administrator's own job makes it each night.
void LookForDumps() {
  const std::string others = "(-u *+|--user[= ]|--defaults[a-z-]*=)(?![\"']?root|/etc/mysql/debian)";
  TellOfScripts("feature_dumps", "mariadb", "-slIP", "^[^#]*\\b(mysql|mariadb-)dump(?=\\s)(?!.*\\s" + others + ")");
}

}  // namespace

void LookForOpenDoors() {
  LookForOpenDatabases();
  LookForFilesInHomes();
  LookForOpenBackups();
  LookForDumps();
}

}  // namespace tvo_features
