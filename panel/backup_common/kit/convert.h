#pragma once
#include <libaxo/axoxml.h>

#include <memory>
#include <string>
#include <utility>

/// The panel's editions describe databases differently. Before the objects of a backup are restored, their document is
/// brought into the form of the edition that runs here.
namespace backup2 {

/// `dist` is the code of the edition that runs here.
void Convert(axo_xml::Xml& metadata, const std::string& dist);

/// Changes a document and returns it. This one leaves it as it is.
class DummyConverter {
 public:
  explicit DummyConverter(axo_xml::Xml metadata) : metadata_(std::move(metadata)) {}
  virtual axo_xml::Xml Convert() { return metadata_; }

 protected:
  /// Changes all objects in it.
  axo_xml::Xml ConvertElements(const std::string& conversion);

  axo_xml::Xml metadata_;
};

class Mintu2GravonConverter : public DummyConverter {
 public:
  using DummyConverter::DummyConverter;
  axo_xml::Xml Convert() override { return ConvertElements("mintu2gravon"); }
};

class Gravon2MintuConverter : public DummyConverter {
 public:
  using DummyConverter::DummyConverter;
  axo_xml::Xml Convert() override { return ConvertElements("gravon2mintu"); }
};

class Cloudlinux2GravonConverter : public DummyConverter {
 public:
  using DummyConverter::DummyConverter;
  axo_xml::Xml Convert() override { return ConvertElements("cloudlinux2gravon"); }
};

/// By the conversion's name; any other name gives one that changes nothing.
std::shared_ptr<DummyConverter> GetConverter(const axo_xml::Xml& metadata, const std::string& conversion);

/// Changes one object of a document. This one leaves it as it is.
class Conv {
 public:
  virtual void ConvertType() {}
};

class ElemConv : public Conv {
 public:
  ElemConv(axo_xml::Xml metadata, axo_xml::XmlNode elem, std::string conversion)
      : metadata_(std::move(metadata)), elem_(std::move(elem)), conversion_(std::move(conversion)) {}

 protected:
  axo_xml::Xml metadata_;
  axo_xml::XmlNode elem_;
  std::string conversion_;
};

class UserConv : public ElemConv {
 public:
  using ElemConv::ElemConv;
  void ConvertType() override;
};

class DBConv : public ElemConv {
 public:
  using ElemConv::ElemConv;
  void ConvertType() override;
};

std::shared_ptr<Conv> GetElemConv(const axo_xml::Xml& metadata, const axo_xml::XmlNode& elem,
                                  const std::string& conversion);

/// The code of the edition that made the backup, from the document's "info".
std::string GetBackupDist(const axo_xml::XmlNode& info);
/// Whether this server, and the one that made the backup, run CloudLinux. Only one edition can tell.
bool IsCloudLinux(const std::string& dist);
bool FromCloudLinux(const axo_xml::Xml& metadata, const std::string& dist);

}  // namespace backup2
