#pragma once
#include <backup/engine/error.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>

#include <algorithm>
#include <map>
#include <memory>
#include <string>

namespace backup_engine {

/// Named texts and named XML documents, kept as one XML file. Copies share the documents.
class XmlBased {
 public:
  XmlBased() = default;
  XmlBased(const XmlBased&) = default;
  XmlBased& operator=(const XmlBased&) = default;
  virtual ~XmlBased() = default;

  virtual std::string id() const { return get("id"); }
  virtual void set_id(const std::string& id) const { set("id", id); }
  virtual bool is_internal() const { return id() == "0"; }
  /// The texts, then the documents, each in the order of their names.
  virtual axo_xml::Xml AsXml() const;
  /// Empty when there is none.
  virtual std::string get(const std::string& name) const;
  /// What is changed in it is changed in the record.
  virtual axo_xml::Xml get_xml(const std::string& name) const;
  virtual void set(const std::string& name, const std::string& value) const;
  virtual void set(const std::string& name, const axo_xml::Xml& value) const;
  virtual void set(const std::string& name, const axo_xml::XmlNode& root) const;
  void set(const std::string& name, const char* value) const { set(name, std::string(value)); }
  virtual std::string RootNodeName() const { return "doc"; }
  /// Whether it was read from a file of an earlier version. Saving it renews that.
  bool is_old_form() const { return old_form_; }
  /// A document from the text that earlier versions kept in its place.
  virtual axo_xml::Xml ToXml(const std::string& name, const std::string& text) const;

  /// Read what a file holds, in the form of earlier versions or as XML. Names that have a document already are read as
  /// documents. Values that the file doesn't have stay.
  void FromOldString(const std::string& text) const;
  void FromXml(const axo_xml::Xml& xml) const;
  /// Either of them, whichever it is.
  void FromString(const std::string& text) const;

 protected:
  mutable bool old_form_ = false;
  mutable StringMap values_;
  mutable std::map<std::string, axo_xml::Xml> documents_;
};

/// A record with a file of its own.
class FileBase : public XmlBased {
 public:
  explicit FileBase(const std::string& directory) : directory_(directory) {}

 protected:
  /// Replaces the file; a failed request gets the old one back.
  void Write(const std::string& path) const;

  std::string directory_;
};

/// The records of one class, in no order:
///
///   for (const auto& plan : FileBases<Plan>()) Show(plan.name());
///
/// One that can't be read is passed over, with a line in the log.
template <class T>
class FileBases {
 public:
  FileBases() = default;
  /// Only those of a list "3,7"; an empty list gives none.
  explicit FileBases(const std::string& ids) : ids(ids), active(!ids.empty()) {}

  std::string ids;
  bool skip_internal = false;
  bool active = true;

  class iterator {
   public:
    iterator(const std::string& ids, bool end, bool skip_internal) : end_(end), skip_internal_(skip_internal) {
      if (end) return;
      str::Split(ids, ",", ids_);
      dir_ = axo_file::Dir(T::SDir(), axo_file::IgnoreMissed);
      next();
    }

    void next() {
      static const axo_log::Module logger("backup", "backup");
      const std::string prefix = T::Prefix();
      for (end_ = true; end_ && dir_.Read();) {
        if (!dir_.HasPrefix(prefix)) continue;
        const std::string id = dir_.name().substr(prefix.size());
        try {
          record_ = Load(id);
        } catch (const axo_err::Error& e) {
          AXO_LOG(logger, WARNING, "'%s' can't be read and is passed over: %s", dir_.FullName().c_str(), e.what());
          continue;
        } catch (const std::exception& e) {
          AXO_LOG(logger, WARNING, "'%s' can't be read and is passed over: %s", dir_.FullName().c_str(), e.what());
          continue;
        }
        if (skip_internal_ && record_->is_internal()) continue;
        end_ = !ids_.empty() && std::find(ids_.begin(), ids_.end(), record_->id()) == ids_.end();
      }
    }

    iterator& operator++() {
      if (end_) throw EBackup("iterator_increment_for_end");
      next();
      return *this;
    }
    const T* operator->() const {
      if (end_) throw EBackup("iterator_access_to_end");
      return record_.get();
    }
    const T& operator*() const { return *operator->(); }
    bool operator==(const iterator& other) const {
      return end_ || other.end_ ? end_ == other.end_ : dir_.name() == other.dir_.name();
    }

   private:
    static std::shared_ptr<T> Load(const std::string& id) {
      if constexpr (requires { T(id, false); }) {
        return std::make_shared<T>(id, false);
      } else {
        return std::make_shared<T>(id);
      }
    }

    axo_file::Dir dir_;
    std::shared_ptr<T> record_;
    bool end_, skip_internal_;
    StringList ids_;
  };

  iterator begin() const { return iterator(ids, !active, skip_internal); }
  iterator end() const { return iterator("", true, false); }
  bool empty() const { return begin() == end(); }
};

}  // namespace backup_engine
