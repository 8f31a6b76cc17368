#include <backup/engine/listing_maker.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>

namespace backup_engine {

namespace {

// A number that has no name stays a number, which no server knows as a name.
template <class Id>
const std::string& Name(std::map<Id, std::string>& names, Id id, std::string (*find)(Id)) {
  std::string& name = names[id];
  if (name.empty()) name = find(id);
  if (name.empty()) name = str::Str(long(id));
  return name;
}

}  // namespace

bool ListingMaker::operator()(const std::string& path, const axo_file::Info& info) const {
  const axo_file::Attrs attrs = info.GetAttrs();
  ListRecord record;
  record.set_type(info.IsDir() ? "dir" : "file");
  record.set_name(path);
  record.set_date(str::Str(long(info.Time())));
  record.set_size(str::Str(long(info.Size())));
  record.set_attrs(str::Str(long(attrs.mode())) + ":" + Name(users_, attrs.owner(), axo_user::NameByUid) + ":" +
                   Name(groups_, attrs.group(), axo_user::GroupByGid));
  return out_.Add(record);
}

}  // namespace backup_engine
