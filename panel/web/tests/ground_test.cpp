/*
 * Checks parts of the web module without a real web server: how features pass from one server to
 * the next, how paths and templates are made, how a failed configuration test is read, and what is
 * cleaned up. The fixture starts the framework once and registers one form and two small servers.
 * Call sends a request through that form as root, and a test's lambda may work inside the
 * request's session. That lambda lies in a static field, so each Call replaces the one before. The
 * other tests call the functions directly, on files in the work directory.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <template/template.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tests/panelkit.h>
#include <web/conf_templ.h>
#include <web/web.h>
#include <web/web_last.h>
#include <web/web_misc.h>

#include <functional>

namespace {

using testkit::ReadFile;
using testkit::WriteFile;
using tvo_api::Session;

/// Stands for a site's function: it has the form, and does what the test says.
struct SiteForm : tvo_api::Action {
  // The `duty` attributes turn fields into features: `secure` asks for ssl, and a `mode` only for
  // the values listed under it. Thus mode=fpm asks for nothing, and scripts=off hides `cgi`, so
  // that cgi=on doesn't count.
  SiteForm() : Action("webdomain.edit", axo_access::AccessAll) {}
  void Execute(Session& ses) const override {
    const axo_xml::XmlString form(R"(<metadata type="form"><form>
      <input type="checkbox" name="secure" duty="ssl"/>
      <input type="checkbox" name="scripts"><if value="off" hide="cgi"/></input>
      <input type="checkbox" name="cgi" duty="cgi"/>
      <select name="mode" duty="php"><duty value="mod"/><duty value="cgi"/></select></form></metadata>)");
    ses.xml.GetRoot().AppendChild(form.GetRoot().Clone());
    // Most of the server cases pass no work, and calling an empty std::function would throw.
    if (work) work(ses);
  }
  inline static std::function<void(Session&)> work;
};

/// Takes its features, and tells in the reply what it was offered.
struct Server : web::EventWeb {
  Server(const char* name, const char* order, StringSet serves) : EventWeb(name, order), serves_(std::move(serves)) {}
  void Edit(Session& ses, StringSet& features) const override {
    // Told before anything is erased, so the reply shows what was offered and not what is left
    // over.
    Tell(ses, str::Append(str::Join(features, " "), ses.IParam("listen_on"), " at "));
    // What stays in the set is what the next server is offered.
    std::erase_if(features, [this](const auto& feature) { return serves_.contains(feature); });
  }
  void Delete(Session& ses) const override { Tell(ses, "nothing"); }
  void Tell(Session& ses, const std::string& what) const {
    const auto told = ses.GetNode("told");
    told.SetContent(str::Append(told.Str(), name() + ": " + what, "; "));
  }

 private:
  StringSet serves_;
};

class Ground : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    panelkit::StartFramework();
    panelkit::Commit();
    axo_cf::AddParam("BackendBind", "127.0.0.1:8080");
    // The pointers are dropped on purpose: these objects have to live as long as requests may
    // reach them.
    new SiteForm;
    new Server("back", "#200", {"cgi", "php"});
    // The higher order is asked first: front with #300 comes before back with #200.
    new Server("front", "#300", {"http", "ssl"});
  }

  static axo_xml::Xml Call(const std::string& query, std::function<void(Session&)> work = {}) {
    SiteForm::work = std::move(work);
    return panelkit::Call(panelkit::User("root", 30), "webdomain.edit", query);
  }
};

// Without sok=ok no server is asked. In the last case front is offered cgi, http and php and keeps
// http, so back gets cgi and php together with the address set as BackendBind. A server for which
// nothing is left has its Delete called.
TEST_F(Ground, EachServerTakesItsFeaturesAndLeavesTheRestToTheNext) {
  const std::pair<const char*, const char*> cases[] = {
      {"secure=on", ""},
      {"sok=ok", "front: http; back: nothing"},
      {"sok=ok&secure=on&mode=fpm", "front: http ssl; back: nothing"},
      {"sok=ok&cgi=on&scripts=off", "front: http; back: nothing"},
      {"sok=ok&cgi=on&mode=cgi", "front: cgi http php; back: cgi php at 127.0.0.1:8080"},
  };
  // No site is made, whose folders would have to be closed.
  for (const auto& [query, told] : cases)
    EXPECT_EQ(Call(query + std::string("&skip_wwwskel=on")).GetNode("/doc/told").Str(), told) << query;
}

// The old name in `elid` wins over a new `name`. Owner and name become parts of a path, so a
// missing one, `..` or a slash within has to throw.
TEST_F(Ground, ANameThatIsAPathNamesNoFile) {
  const auto path = [](const std::string& query) {
    std::string found;
    Call(query, [&](Session& ses) { found = web::GetNginxConfigPath(ses, "vhosts"); });
    return found;
  };
  EXPECT_EQ(path("owner=bob&elid=a.example&name=b.example"), "vhosts/bob/a.example.conf");
  EXPECT_EQ(path("owner=bob&name=b.example"), "vhosts/bob/b.example.conf");
  for (const char* query : {"owner=..&name=a", "owner=bob&elid=../eve/a", "name=a", "owner=bob"})
    EXPECT_THROW(path(query), axo_err::Value) << query;
}

// `email` comes only from the request, so line A vanishes as a whole. `root` has been set by code
// and shows its new value. The password has been set by code too, and is still withheld.
TEST_F(Ground, ATemplateGetsOnlyWhatThePanelHasSetAndNoPassword) {
  Call("email=raw&root=raw", [](Session& ses) {
    ses.SetParam("root", "/checked");
    ses.SetParam("analyzer_passwd", "secret");
    axo_template::ParserTemplate parser(axo_template::GetConfigType("Apache", ""));
    web::FillParserValues(ses, parser);
    parser.SetTemplate("<Site>\nA [% $EMAIL %]\nB [% $ROOT %]\nC [% $ANALYZER_PASSWD %]\n</Site>").ApplyTemplate();
    EXPECT_EQ(parser.GetConfig(), "<Site>\nB /checked\n</Site>");
  });
}

// A hint in a warning doesn't count: in the third case the [emerg] line has another reason, so the
// ordinary error with the file's name is due. Where only the bucket size is named, the first
// number stays empty: ",64".
TEST_F(Ground, OnlyTheReasonOfAFailedTestTellsOfNginxsTableOfNames) {
  const std::string sizes = "increase either server_names_hash_max_size: 512 or server_names_hash_bucket_size: 64";
  const struct {
    std::string output, object, value;
  } cases[] = {
      {"nginx: [emerg] " + sizes, "nginx_cache_size", "512,64"},
      {"nginx: [emerg] increase server_names_hash_bucket_size: 64", "nginx_cache_size", ",64"},
      {"nginx: [warn] " + sizes + "\nnginx: [emerg] unknown directive", "configtest", "site.conf"},
  };
  // The shell's `!` turns the success of `cat` into a failure, so the command prints the prepared
  // text and fails.
  axo_cf::SetPathDefault("nginx-configtest", "! cat output");
  for (const auto& c : cases) {
    WriteFile("output", c.output + "\nnginx: test failed\n");
    try {
      web::NginxConfigTest("site.conf");
      ADD_FAILURE() << c.output;
    } catch (const axo_err::Error& error) {
      EXPECT_EQ(error.object() + " " + error.value(), c.object + " " + c.value);
    }
  }
}

// nginx names its library in its own line, while for Apache the version comes from the openssl
// program. Both server and library must be new enough, and without any server TLSv1.3 isn't
// offered.
TEST_F(Ground, Tls13IsOfferedWhereServerAndLibrarySpeakIt) {
  const struct {
    const char *nginx, *apachectl, *openssl;
    bool offered;
  } cases[] = {
      {"nginx/1.14.0 built with OpenSSL 1.1.1k", "", "", true},
      {"nginx/1.12.2 built with OpenSSL 1.1.1", "", "", false},
      {"", "Apache/2.4.37 (Debian)", "OpenSSL 3.0.2", true},
      {"", "Apache/2.4.37", "OpenSSL 1.0.2k", false},
      {"", "Apache/2.4.6", "OpenSSL 3.0.2", false},
      {"", "", "OpenSSL 3.0.2", false},
  };
  const std::string path = axo_env::GetEnv("PATH");
  // The test's folder comes first, so its programs hide installed ones of the same name.
  axo_env::SetEnv("PATH", testkit::WorkDir() + "/programs:" + path);
  const auto program = [](const std::string& name, const std::string& says) {
    // An empty text makes a program that fails, as if it weren't usable. The others write to
    // stderr, where `nginx -v` writes too.
    WriteFile("programs/" + name, says.empty() ? "#!/bin/sh\nexit 1\n" : "#!/bin/sh\necho '" + says + "' >&2\n");
    axo_file::Attrs(0755).Set("programs/" + name);
  };
  for (const auto& c : cases) {
    program("nginx", c.nginx);
    program("apachectl", c.apachectl);
    program("openssl", c.openssl);
    EXPECT_EQ(web::GetDefaultSSLProtocols(), std::string("TLSv1 TLSv1.1 TLSv1.2") + (c.offered ? " TLSv1.3" : ""))
        << c.nginx << c.apachectl << c.openssl;
  }
  // The loop uses EXPECT, which doesn't leave the test, so PATH is put back after a wrong row too.
  axo_env::SetEnv("PATH", path);
}

// Only names with a leading dot and a number behind `.todelete.` go, folders with all they hold. A
// name without the dot, or without the number, stays.
TEST_F(Ground, GarbageIsWhatJobsSetAsideAndNothingBehindALink) {
  for (const char* file : {"conf/bob/.a.conf.todelete.0", "conf/.x.todelete.3/file", "conf/site.todelete.conf",
                           "conf/.todelete", "elsewhere/.b.todelete.0"})
    WriteFile(file, "");
  // The target is relative to the link's own folder, so it leads to `elsewhere` beside `conf`.
  axo_file::MkLink("../elsewhere", "conf/link");
  web::GarbageCollect("conf");
  EXPECT_EQ(testkit::Shell("find conf elsewhere -type f | LC_ALL=C sort").text,
            "conf/.todelete\nconf/site.todelete.conf\nelsewhere/.b.todelete.0\n");
}

TEST_F(Ground, AHardLinkIsTakenBackAndARestoredOneComesEitherWay) {
  WriteFile("source", "new");
  WriteFile("target", "old");
  new axo_job::HardLink("source", "target");
  EXPECT_EQ(ReadFile("target"), "new");
  new axo_job::RestoreHardLink("source", "second");
  // Takes the first link back, so `target` is "old" again, while `second` must exist in spite of
  // the rollback.
  axo_job::Rollback();
  EXPECT_THROW(new axo_job::HardLink("missing", "target"), axo_file::Fail);
  EXPECT_EQ(ReadFile("target"), "old");
  EXPECT_TRUE(axo_file::Info("second").IsSame(axo_file::Info("source")));
}

// Both installed texts begin with the third argument, so only the checksum tells them apart: "abc"
// gives way to the delivered page, "abd" counts as changed and stays.
TEST_F(Ground, OnlyAnUnchangedEarlierPageIsReplaced) {
  WriteFile("delivered", "new");
  for (const auto& [installed, after] : {std::pair{"abc", "new"}, {"abd", "abd"}}) {
    WriteFile("installed", installed);
    web::CheckUpdateTemplate("delivered", "installed", "ab", "900150983cd24fb0d6963f7d28e17f72");
    EXPECT_EQ(ReadFile("installed"), after);
  }
}

// A value that looks like a placeholder isn't filled again: the name becomes `__EMPTY__` and stays
// so. An unknown name stays too, and its closing underscores can open the next one, so
// `__UNKNOWN__NAME__` ends as `__UNKNOWN__EMPTY__`. The host name is the machine's, not the
// request's.
TEST_F(Ground, ASimpleTemplateIsFilledOnce) {
  WriteFile("simple", "__EMPTY____NAME__ ____ __A B__ __UNKNOWN__NAME__\n\n__LISTEN_ON__ __HOSTNAME__");
  Call("empty=&name=__EMPTY__&hostname=x", [](Session& ses) {
    ses.SetIParam("listen_on", "192.0.2.1:80");
    EXPECT_TRUE(web::ProcessConfTempl("simple", "filled", ses));
    EXPECT_FALSE(web::ProcessConfTempl("simple", "filled", ses));
  });
  EXPECT_EQ(ReadFile("filled"),
            "__EMPTY__ ____ __A B__ __UNKNOWN__EMPTY__\n\n192.0.2.1:80 " + axo_net::GetHostName() + "\n");
}

}  // namespace
