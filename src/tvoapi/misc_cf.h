#pragma once
#include <conf/config.h>

#include <string>

/// Configuration files of other programs, in the forms that many have.
///
///   misc_cf::CfgFile::Get<misc_cf::Option>(path, false)->Set("port", "5433");
///   misc_cf::INIFile::Get<misc_cf::Section>(path, false)->Get("mysqld").lines.Set("max_connections", "50");
///
/// A value ends before its comment, keeps its quotes, and may have comment signs between them.
namespace misc_cf {

/// Lines NAME = VALUE. One without "=" has a name only. Programs take the last one of a name.
struct DataSet : ConfDataSet {
  explicit DataSet(ConfDataSet* parent = nullptr) : ConfDataSet(parent) {}
  dd::Field name{this, "name"}, value{this, "value"};
  void Set(const std::string& name, const std::string& value);

 protected:
  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "__name__ = __value__\n"; }
  bool LastCounts() const override { return true; }
};

using Option = DataSet;

/// Such lines outside all sections, where a name may come again with another value: they are found by "NAME VALUE".
struct MultiOption : DataSet {
  /// Says whether the line was not there yet.
  bool Set(const std::string& name, const std::string& value);
  /// Removes it; false when it wasn't there.
  bool Ject(const std::string& name, const std::string& value);

 protected:
  std::string KeyVal(const RecordPtr& record) const override;
};

/// [NAME] and the lines up to the next section.
struct Section : HeadDataSet {
  dd::Field name{this, "name"};
  DataSet lines{this};
  /// This set at that section, which is added when it is missing.
  Section& Get(const std::string& name);

 protected:
  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "[__name__]\n"; }
};

/// An address and its names.
struct HostEnt : HeadDataSet {
  dd::Field addr{this, "addr"};
  dd::ArrayField host{this, "host", ' '};

 protected:
  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override { return "__addr__\t__host__\n"; }
};

/// Option lines with "#" comments: postgresql.conf, settings of the system's start.
struct CfgFile : AxoCachedConfig<CfgFile> {
  CfgFile();
};

/// Sections with "#" and ";" comments: php.ini, my.cnf.
struct INIFile : AxoCachedConfig<INIFile> {
  INIFile();
};

/// /etc/hosts.
struct HostsFile : AxoCachedConfig<HostsFile> {
  HostsFile();
};

}  // namespace misc_cf
