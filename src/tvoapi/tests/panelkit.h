#pragma once
#include <kit/testkit.h>
#include <libaxo/axojob.h>
#include <libaxo/db/cache.h>
#include <tvoapi/action.h>
#include <tvoapi/module.h>
#include <tvoapi/output.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include <cstdlib>
#include <filesystem>
#include <ostream>
#include <string>

// The framework as a panel starts it, in the test program's folder, and calls of its functions.
namespace panelkit {

/// The folders of an installation, with the libraries that were built and the pages of the framework.
inline void MakeInstallation() {
  namespace fs = std::filesystem;
  if (fs::exists("bin")) return;
  for (const char* folder : {"bin", "etc/xml", "sbin", "tmp", "var"}) fs::create_directories(folder);
  for (const char* folder : {"lib", "xmlschema", "skins"})
    fs::create_directory_symlink(testkit::PanelDir() + "/" + folder, folder);
  // Programs work in the installation in which they lie.
  fs::copy(testkit::PanelDir() + "/bin/launcher", "bin/launcher");
  for (const char* program : {"jobrunner", "xmlinstall"})
    fs::create_symlink("../bin/launcher", std::string("sbin/") + program);
  for (const auto& file : fs::directory_iterator(testkit::SourceDir() + "/src/tvoapi/pages"))
    fs::copy(file, "etc/xml/");
}

/// Ends a unit of work as a request does.
inline void Commit() {
  axo_db::CommitDatabases();
  axo_job::Commit();
}

// What the core process brings: forms of replies, and the pages' descriptions in them.

struct Format : tvo_api::OutputFormat {
  explicit Format(const std::string& name) : OutputFormat(name) {}
  bool IsHtml() const override { return name() == "html"; }
  std::string ContentType() const override { return "text/xml"; }
  void Write(std::ostream& out, const tvo_api::BaseConnection&, const tvo_api::Authen&,
             const axo_xml::Xml& reply) const override {
    out << reply.Str();
  }
};

struct Pages : tvo_api::GlobalEvent {
  Pages() : GlobalEvent("metadata", Before, "") {}
  void BeforeAction(tvo_api::Session& ses) const override {
    const auto page = tvo_api::GetMetadata(ses.action.name());
    if (page.GetNode("/metadata")) ses.xml.GetRoot().AppendChild(page.GetRoot());
  }
};

/// Started once, and ended with the program.
inline void StartFramework() {
  static const bool started = [] {
    MakeInstallation();
    tvo_api::SetAxoName("panvera");
    tvo_api::InitCoreModules();
    for (const char* format : {"xml", "devel", "html"}) new Format(format);
    new Pages;
    std::atexit([] { tvo_api::DeinitCoreModules(); });
    return true;
  }();
  (void)started;
}

inline tvo_api::Authen User(const std::string& name, int level) {
  tvo_api::Authen who;
  who.set_name(name);
  who.set_level(level);
  return who;
}

/// A request from outside.
class Request : public tvo_api::BaseConnection {
 public:
  explicit Request(const std::string& query) {
    Init();
    ParseQueryString(query);
    set_format(tvo_api::GetFormat("xml"));
    if (has_param("lang")) set_lang(param("lang"), false);
  }

 protected:
  void RealInit() override {}
};

/// One request of that user: it keeps its changes, or takes them back and throws.
inline axo_xml::Xml Call(const tvo_api::Authen& who, const std::string& func, const std::string& query = {}) {
  try {
    const Request request("func=" + func + "&" + query);
    auto reply = tvo_api::InternalCall(request, who, tvo_api::GetAction(func));
    Commit();
    return reply;
  } catch (...) {
    axo_job::Rollback();
    throw;
  }
}

}  // namespace panelkit
