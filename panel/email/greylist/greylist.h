#pragma once
#include <email/filters.h>
#include <libaxo/db/table.h>

#include <string>

namespace tvo_db {

/// A copy of the daemon's list of senders that are never greylisted.
struct GreyWListTable : axo_db::Table {
  GreyWListTable() : Table("greywlist", 255) {}
};

}  // namespace tvo_db

/// What greylisting asks of its daemon. A back-end is the library mxmod_NAME, loaded when the setting Greylisting names
/// it; its module is "greylist_interface", depends on "greylist", and registers one object.
namespace greylist {

inline const std::string Option = "greylist";

/// Set puts somebody on a white list, and so switches greylisting off for him; Delete takes him off it. A text is a
/// client, the others are recipients.
class Interface {
 public:
  virtual ~Interface() = default;

  /// From the daemon's files to the rows.
  virtual void CacheClients() = 0;
  virtual void CacheRecipients(const email::Domain& domain) = 0;

  virtual void Set(const std::string& value) = 0;
  virtual void Set(const email::Box& box) = 0;
  virtual void Set(const email::Domain& domain) = 0;
  virtual void Delete(const std::string& value) = 0;
  virtual void Delete(const email::Box& box) = 0;
  virtual void Delete(const email::Domain& domain, bool withAddresses) = 0;
};

/// A back-end whose recipients are exemptions in a file.
template <class Recipients>
class FileInterface : public Interface {
 public:
  using Interface::Delete;
  using Interface::Set;

  void CacheRecipients(const email::Domain& domain) override { recipients_.Cache(domain); }
  void Set(const email::Box& box) override { recipients_.Set(box); }
  void Set(const email::Domain& domain) override { recipients_.Set(domain); }
  void Delete(const email::Box& box) override { recipients_.Delete(box); }
  void Delete(const email::Domain& domain, bool withAddresses) override { recipients_.Delete(domain, withAddresses); }

 protected:
  explicit FileInterface(const std::string& path) : recipients_(path) {
    email::filter::ReadBack(Option, path, [this] {
      email::filter::ForAllDomains([this](const email::Domain& domain) { CacheRecipients(domain); });
    });
  }

 private:
  Recipients recipients_;
};

/// Takes the object over.
void RegisterInterface(Interface* backend);
Interface* interface();

/// Makes these the rows of "greywlist", each once.
void StoreClients(const StringVector& entries);

}  // namespace greylist
