/*
 * Teaches the cached configuration three simple formats: name and value, sections in brackets, and
 * hosts lines. Each Parse reads one record from the tokens, and the file classes at the end choose
 * the marks, quotes and comments and register the records.
 */
#include <tvoapi/misc_cf.h>

namespace misc_cf {

void DataSet::Set(const std::string& name, const std::string& value) {
  Create(name);
  this->value.Set(value);
  Post();
}

bool DataSet::Parse(Cf& cf) const {
  // A bracket begins a section, which is left for Section::Parse to read.
  if (cf.token() == "[") return false;
  if (cf.Line("=")) {
    cf.CacheField(name);
    cf.Rest();
    cf.CacheField(value);
  } else {
    cf.Line();
    cf.CacheField(name);
    cf.CacheMissing(value, " = ");
  }
  return true;
}

bool MultiOption::Set(const std::string& name, const std::string& value) {
  // Name and value together are the key, as KeyVal builds it, so one name may stand with several
  // values, but each pair only once.
  if (Find(name + " " + value)) return false;
  AppendRecord(name);
  this->value.Set(value);
  Post();
  return true;
}

bool MultiOption::Ject(const std::string& name, const std::string& value) {
  if (!Find(name + " " + value)) return false;
  Delete();
  return true;
}

std::string MultiOption::KeyVal(const RecordPtr& record) const {
  return record.Get(0) + " " + record.Get(1);
}

Section& Section::Get(const std::string& name) {
  // The result is this same object, so the next Get moves every reference taken before.
  if (Create(name)) Post();
  return *this;
}

bool Section::Parse(Cf& cf) const {
  if (cf.token() != "[" || !cf.Rest("]")) return false;
  cf.CacheField(name);
  cf.SkipLine();
  while (cf.Next()) {
    if (cf.token() == "[") {
      // The bracket belongs to the next section, whose Parse expects to begin with it.
      cf.BackToken();
      break;
    }
    if (!cf.ParseSlaves()) cf.SkipLine();
  }
  return true;
}

bool HostEnt::Parse(Cf& cf) const {
  cf.CacheField(addr);
  cf.Rest();
  cf.CacheField(host);
  return true;
}

// Others read these files too, and a new one is for all.

CfgFile::CfgFile()
    : AxoCachedConfig({.marks = "=", .quotes = "\"'", .keep_quotes = true, .new_file = axo_file::Attrs(0644)}) {
  Add<Option>();
}

INIFile::INIFile()
    : AxoCachedConfig({.marks = "[]=",
                       .quotes = "\"'",
                       .keep_quotes = true,
                       .comments = {{"#", "\n"}, {";", "\n"}},
                       .new_file = axo_file::Attrs(0644)}) {
  Add<MultiOption>();
  Add<Section>();
}

HostsFile::HostsFile() : AxoCachedConfig({.new_file = axo_file::Attrs(0644)}) {
  Add<HostEnt>();
}

}  // namespace misc_cf
