#pragma once
#include <backup/engine/records.h>

#include <list>
#include <string>

namespace backup_engine {

/// A rule of a plan: what it saves or leaves out.
class Filter : public XmlBased {
 public:
  Filter() = default;
  /// From the text of a file, with its priority.
  explicit Filter(const std::string& text);

  /// Made from all that the rule says: equal rules have the same.
  std::string id() const override;
  std::string RootNodeName() const override { return "filter"; }
  /// A line for the log.
  std::string Str() const;
  /// The more exactly a rule names something, the later it comes, and the last one that fits decides.
  void CountPriority() const;

  bool IsSame(const Filter& other) const;
  /// For the same items.
  bool IsGroup(const Filter& other) const;
  void Take(const Filter& other) { set("include", other.get("include")); }
  bool IsAbove(const Filter& other) const;
};

/// What is saved, how often, where to, and how long it is kept.
class Plan : public FileBase {
 public:
  Plan();
  /// Throws EBackup("no_plan_exist").
  explicit Plan(const std::string& id);

  static std::string SDir();
  static std::string Prefix() { return "plan_"; }
  static bool Exists(const std::string& id);

  /// Reads a plan's file into this object.
  void Construct(const std::string& id);
  void InitHeaders() const;
  void read_filters() const;
  axo_xml::Xml ToXml(const std::string& name, const std::string& text) const override;

  std::string name() const { return get("name"); }
  /// Made for one run: lists don't show it.
  bool is_internal() const override { return get("hidden") == "on"; }
  StringList GetStoragesList() const;

  /// A rule that is there already isn't added again.
  void AddFilter(const Filter& filter) const;
  std::list<Filter>& filters() const { return filters_; }

  /// Throws axo_err::Exists when another plan has the id or the name. A failed request gets the old file back.
  void Save(bool create) const;
  void Save(const std::string& path) const;
  void Delete() const;

 private:
  mutable std::list<Filter> filters_;
};

}  // namespace backup_engine
