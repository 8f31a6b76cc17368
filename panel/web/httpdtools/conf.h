#pragma once
#include <conf/config.h>
#include <web/httpdtools/sections.h>

#include <string>

/// Apache's files, read and changed in place:
///
///   web::LockConfig();
///   const auto file = apache::Conf::Config(path, false);
///   const auto hosts = file.Get<apache::Host>();
///   hosts->Assert("example.com ssl");
///   hosts->SSLProtocol.Set("TLSv1.3");
///   hosts->Post();
///   file.Save();
///
/// They are read as Apache reads them: names in any case, a comment only as a whole line, "\" joins two lines.
namespace apache {

/// Tests the whole configuration. Throws the error "web", "configtest", which blames that file.
void RunConfigtest(const std::string& path);

// Lines outside the hosts and directories, also those in other sections such as IfModule.

/// The module's name and its file are one value.
struct LoadModule : LineDataSet {
  LoadModule() : LineDataSet("LoadModule") {}
  dd::Field name{this, "name"};
};

struct NameVirtualHost : LineDataSet {
  NameVirtualHost() : LineDataSet("NameVirtualHost") {}
  dd::Field bind{this, "bind"};
};

struct Listen : LineDataSet {
  Listen() : LineDataSet("Listen") {}
  dd::Field bind{this, "bind"};
};

/// "User" and "Group", for TopDataSet<apache::ApacheTop>.
extern const str::Enum ApacheTop;

struct Alias : LineDataSet {
  Alias() : LineDataSet("Alias") {}
  dd::Field name{this, "name"}, path{this, "path"};
};

struct Include : LineDataSet {
  Include() : LineDataSet("Include") {}
  dd::Field file{this, "file"};
};

struct IncludeOptional : LineDataSet {
  IncludeOptional() : LineDataSet("IncludeOptional") {}
  dd::Field file{this, "file"};
};

struct DavLock : LineDataSet {
  DavLock() : LineDataSet("DAVLockDB") {}
  dd::Field name{this, "name"};
};

struct ExternalAuth : LineDataSet {
  ExternalAuth() : LineDataSet("AddExternalAuth") {}
  dd::Field name{this, "name"}, path{this, "path"};
};

struct ExternalAuthMethod : LineDataSet {
  ExternalAuthMethod() : LineDataSet("SetExternalAuthMethod") {}
  dd::Field name{this, "name"}, path{this, "path"};
};

struct Conf : AxoCachedConfig<Conf> {
  Conf();
  /// ConfRef::Save runs the test, and leaves a reload to the commit. A change that isn't saved gets neither.
  void AfterSave(const ConfRef& file, SaveReason reason) override;
};

}  // namespace apache

namespace tvopriv_apache_conf {

/// The option of that name as it was at the start.
extern bool ApacheITK;

}  // namespace tvopriv_apache_conf
