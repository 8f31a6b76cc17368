#pragma once
#include <web/httpdtools/lines.h>

#include <string>

/// The sections of an Apache file. A directive that stands once is a field under its own name, the others are sets of
/// lines. What stands in a section that isn't named here is not read, and stays.
namespace apache {

/// The first field is what stands in the opening tag. Reading one that is never closed throws.
class Section : public ConfDataSet {
 protected:
  Section(const std::string& tag, ConfDataSet* parent) : ConfDataSet(parent), tag_(tag), indent_(parent ? "\t" : "") {}
  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override;
  std::string FieldPrefix(const std::string& name) const override { return indent_ + "\t" + name + " "; }
  std::string RsName() const override { return tag_; }

 private:
  std::string tag_, indent_;
};

struct dsIfModule : Section {
  explicit dsIfModule(ConfDataSet* parent) : Section("IfModule", parent) {}
  dd::Field module{this, "module"};
  dsPhpAdminValue php_admin_value{this};
  dsPhpAdminFlag php_admin_flag{this};
  dd::Field AuthUserFile{this, "AuthUserFile"};
  dsHeader Header{this};
};

struct dsFilesMatch : Section {
  explicit dsFilesMatch(ConfDataSet* parent) : Section("FilesMatch", parent) {}
  dd::Field regex{this, "regex"};
  dd::Field SetHandler{this, "SetHandler"};
  dsFCGIWrapper FCGIWrapper{this};
};

/// A virtual host. Its key is its ServerName, with " ssl" behind it when SSLEngine is "on".
struct Host : Section {
  struct dsAliases : ValueLines {
    explicit dsAliases(ConfDataSet* parent) : ValueLines("ServerAlias", parent) {}
  };
  struct dsIndex : ValueLines {
    explicit dsIndex(ConfDataSet* parent) : ValueLines("DirectoryIndex", parent) {}
  };
  /// Its key is "VAR COND".
  struct dsSetEnvIf : ChildDataSet {
    explicit dsSetEnvIf(ConfDataSet* parent) : ChildDataSet("SetEnvIf", parent) {}
    dd::Field var{this, "var"}, cond{this, "cond"}, val{this, "val"};
    /// Adds the line, or changes the one with that variable and condition.
    void Set(const std::string& variable, const std::string& condition, const std::string& value);

   protected:
    std::string KeyVal(const RecordPtr& record) const override { return record.Get(0) + " " + record.Get(1); }
  };
  struct dsScriptAlias : ChildDataSet {
    explicit dsScriptAlias(ConfDataSet* parent) : ChildDataSet("ScriptAlias", parent) {}
    dd::Field name{this, "name"}, path{this, "path"};
  };
  struct dsWSGIScriptAlias : ChildDataSet {
    explicit dsWSGIScriptAlias(ConfDataSet* parent) : ChildDataSet("WSGIScriptAlias", parent) {}
    dd::Field url{this, "url"}, file{this, "file"};
  };
  struct dsAlias : ChildDataSet {
    explicit dsAlias(ConfDataSet* parent) : ChildDataSet("Alias", parent) {}
    dd::Field name{this, "name"}, path{this, "path"};
  };
  struct dsAddType : ChildDataSet {
    explicit dsAddType(ConfDataSet* parent) : ChildDataSet("AddType", parent) {}
    dd::Field name{this, "name"}, ext{this, "ext"};
  };
  struct dsAction : ChildDataSet {
    explicit dsAction(ConfDataSet* parent) : ChildDataSet("Action", parent) {}
    dd::Field type{this, "type"}, script{this, "script"};
  };
  struct dsInclude : ChildDataSet {
    explicit dsInclude(ConfDataSet* parent) : ChildDataSet("include", parent) {}
    dd::Field file{this, "file"};
  };
  /// Its key is the path; the status may be missing. A RedirectMatch has a path if it stands for one page: "^\Q/en\E$".
  struct dsRedirect : ChildDataSet {
    explicit dsRedirect(ConfDataSet* parent) : ChildDataSet("Redirect", parent) {}
    dd::Field status{this, "status"}, path{this, "path"}, url{this, "url"};
    bool Create(const std::string& key) override;

   protected:
    bool Parse(Cf& cf) const override;
    std::string KeyVal(const RecordPtr& record) const override { return record.Get(path.index()); }
  };
  struct dsExternalAuth : ChildDataSet {
    explicit dsExternalAuth(ConfDataSet* parent) : ChildDataSet("AddExternalAuth", parent) {}
    dd::Field name{this, "name"}, path{this, "path"};
  };
  struct dsExternalAuthMethod : ChildDataSet {
    explicit dsExternalAuthMethod(ConfDataSet* parent) : ChildDataSet("SetExternalAuthMethod", parent) {}
    dd::Field name{this, "name"}, type{this, "type"};
  };

  Host();
  /// A new one still needs its addresses.
  bool Create(const std::string& key) override;

  dd::ArrayField bind_list{this, "bind_list", ' '};
  dd::Field ServerName{this, "ServerName"};
  dsAliases ServerAlias{this};
  dsIndex DirectoryIndex{this};
  dd::Field ServerAdmin{this, "ServerAdmin"};
  dd::Field DocumentRoot{this, "DocumentRoot"};
  dd::Field VirtualDocumentRoot{this, "VirtualDocumentRoot"};
  dd::Field AssignUserID;  // without ITK its line is SuexecUserGroup
  dd::Field CustomLog{this, "CustomLog"};
  dd::Field ErrorLog{this, "ErrorLog"};
  dd::Field AddDefaultCharset{this, "AddDefaultCharset"};
  dd::Field SSLEngine{this, "SSLEngine"};
  dd::Field SSLCertificateFile{this, "SSLCertificateFile"};
  dd::Field SSLCertificateKeyFile{this, "SSLCertificateKeyFile"};
  dd::Field SSLCertificateChainFile{this, "SSLCertificateChainFile"};
  dd::Field SSLProtocol{this, "SSLProtocol"};
  dd::Field SSLCipherSuite{this, "SSLCipherSuite"};
  dd::Field SSLHonorCipherOrder{this, "SSLHonorCipherOrder"};
  dsSetEnvIf SetEnvIf{this};
  dsScriptAlias ScriptAlias{this};
  dsWSGIScriptAlias WSGIScriptAlias{this};
  dsAlias Alias{this};
  dsAddHandler AddHandler{this};
  dsAddType AddType{this};
  dsAction Action{this};
  dsIfModule IfModule{this};
  dsPhpAdminValue php_admin_value{this};
  dsInclude include{this};
  dsRedirect Redirect{this};
  dsErrorDocument ErrorDocument{this};
  dsFilesMatch FilesMatch{this};
  dsExternalAuth AddExternalAuth{this};
  dsExternalAuthMethod SetExternalAuthMethod{this};
  dd::Field DAVLockDB{this, "DAVLockDB"};

 protected:
  std::string NewRecordTemplate() const override;
  std::string KeyVal(const RecordPtr& record) const override;
};

/// A Directory section outside the hosts. Its key is its path as it is written.
struct Directory : Section {
  using dsInclude = Host::dsInclude;

  Directory();

  dd::Field path{this, "path"};
  dd::ArrayField Options{this, "Options", ' '};
  dd::Field AllowOverride{this, "AllowOverride"};
  dd::Field Allow{this, "Allow"};
  dd::Field Deny{this, "Deny"};
  dsAddHandler AddHandler{this};
  dd::Field SetHandler{this, "SetHandler"};
  dsIfModule IfModule{this};
  dsPhpAdminValue php_admin_value{this};
  dsPhpAdminFlag php_admin_flag{this};
  dsErrorDocument ErrorDocument{this};
  dsFilesMatch FilesMatch{this};
  dd::Field Order{this, "Order"};
  dd::Field AuthType{this, "AuthType"};
  dd::Field AuthName{this, "AuthName"};
  dd::Field AuthBasicProvider{this, "AuthBasicProvider"};
  dd::Field AuthExternal{this, "AuthExternal"};
  dd::Field AuthUserFile{this, "AuthUserFile"};
  dd::Field Require{this, "Require"};
  dd::Field DirectoryIndex{this, "DirectoryIndex"};
  dd::Field AddDefaultCharset{this, "AddDefaultCharset"};
  dd::Field Dav{this, "Dav"};
  dd::Field AssignUserID;  // as in a host
  dsInclude include{this};
};

}  // namespace apache
