// Installs an OS template, or updates it: fetches its archive, unpacks it beside the other templates and puts it in
// place as one whole. A good copy stays until the new one is complete. Why an installation has failed stands in a
// folder that holds nothing but the template's description.

#include <launcher/tvomain.h>
#include <libaxo/axoargs.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libsysimage/ostemplates.h>

#include <cstdlib>
#include <iostream>
#include <memory>
#include <stdexcept>

namespace {

using axo_xml::XmlNode;
using ostemplate::OsMetaInfo;

// What the administrator has set up for a template. An archive has no say in it.
constexpr const char* OwnFiles[] = {"autoupdate", "restrict", "templatemacros.values"};

// A failure that the list of templates shows; the type is a word that it knows.
struct Failed : std::runtime_error {
  Failed(const char* type, const std::string& why) : std::runtime_error(why), type(type) {}
  const char* type;
};

struct Offer {
  XmlNode node;
  OsMetaInfo info;
};

Offer FindOffer(const ostemplate::Manage& templates, const axo_xml::Xml& index, const std::string& name) {
  Offer found;
  for (const auto& node : index.GetNodes("/doc/elem")) {
    OsMetaInfo info;
    templates.FillMetaInfo(node, info);
    if (info.compatible && info.osname == name) found = {node, info};
  }
  if (!found.node) throw std::runtime_error("Its repository doesn't offer it any more");
  return found;
}

void Unpack(const std::string& index_url, const std::string& filename, const std::string& work,
            const std::string& fresh) {
  if (!ostemplate::IsEntryName(filename)) throw Failed("fetch_failed", "Its archive has a bad name");
  const std::string url = index_url.substr(0, index_url.rfind('/') + 1) + str::url::Encode(filename);
  const std::string archive = work + "/archive";
  try {
    ostemplate::Fetch(url, archive, 0);
  } catch (const axo_err::Error&) {
    throw Failed("fetch_failed", "Its archive can't be fetched from " + url);
  }
  const auto [status, said] = ostemplate::Unpack(archive, fresh, 4 * 3600);
  if (status != 0) throw Failed("extract_failed", "Its archive can't be unpacked: " + said);
  axo_file::Remove(archive);
}

void Drop(const XmlNode& root, const std::string& name) {
  while (const auto old = root.FindNode(name)) old.Unlink();
}

XmlNode Set(const XmlNode& root, const std::string& name, const std::string& text) {
  Drop(root, name);
  return root.AppendChild(name, text);
}

// The archive's own description, or else the repository's, with what the panel must know of the copy.
void Describe(const Offer& offer, const std::string& dir, const std::string& result, const std::string& type) {
  const std::string path = dir + "/metainfo.xml";
  axo_xml::Xml document;
  const auto root = document.GetRoot();
  axo_xml::Xml own;
  if (axo_file::Info(path, axo_file::NoFollow | axo_file::IgnoreMissed).IsFile()) own.LoadFromFile(path);
  const auto source = own.GetRoot().FirstChild() ? own.GetRoot() : offer.node;
  for (auto child = source.FirstChild(); child; child = child.Next()) root.AppendChild(child);

  Set(root, "osname", offer.info.osname);
  Drop(root, "support");
  root.AppendChild(offer.node.FindNode("support"));
  // In the repository's own time: by that of this server every night, or none, would bring an update.
  Set(root, "date", offer.info.utcmtime);
  Set(root, "install_result", result).SetNotEmptyProp("type", type);
  axo_file::Remove(path);
  axo_file::Create(path, document.Str(true));
}

bool IsGood(const ostemplate::Manage& templates, const std::string& place) {
  try {
    OsMetaInfo info;
    templates.FillMetaInfo(axo_xml::XmlFile(place + "/metainfo.xml").GetRoot(), info);
    return ostemplate::OsInstalledGood(info);
  } catch (const axo_err::Error&) {
    return false;
  }
}

void Install(const ostemplate::Manage& templates, const std::string& id, const std::string& dir,
             const std::string& index_path) {
  std::string name = id;
  str::GetWord(name, "__");
  if (!ostemplate::IsEntryName(id) || !ostemplate::IsEntryName(name)) throw axo_err::Value("id", id);
  const axo_xml::XmlFile index(index_path);
  const Offer offer = FindOffer(templates, index, name);

  // One program at a time works here, so what lies there is left of one that was killed.
  const axo_file::Attrs own(0700);
  const std::string work = dir + "/.imgdeploy", fresh = work + "/new", place = dir + "/" + id;
  axo_file::Remove(work);
  axo_file::MkDir(fresh, &own);
  const std::unique_ptr<const std::string, void (*)(const std::string*)> cleaned(&work, [](const std::string* path) {
    try {
      axo_file::Remove(*path);
    } catch (const axo_err::Error&) {  // the next one tries again
    }
  });
  try {
    Unpack(index.GetRoot().GetProp("url"), offer.info.filename, work, fresh);
    for (const char* file : OwnFiles) {
      axo_file::Remove(fresh + "/" + file);
      if (const std::string old = place + "/" + file; axo_file::Exists(old)) axo_file::Copy(old, fresh + "/" + file);
    }
    try {
      Describe(offer, fresh, "ok", "");
    } catch (const axo_err::Error&) {
      throw Failed("extract_failed", "Its description can't be read");
    }
    ostemplate::ReplaceDir(fresh, place);
  } catch (const Failed& failure) {
    if (!IsGood(templates, place)) {
      axo_file::Remove(fresh);
      axo_file::MkDir(fresh, &own);
      Describe(offer, fresh, failure.what(), failure.type);
      ostemplate::ReplaceDir(fresh, place);
    }
    throw;
  }
}

}  // namespace

extern "C" int tvomain(int argc, char** argv) {
  axo_log::Init("imgdeploy", axo_log::INFO);
  axo_args::Args args("Installs an OS template, or updates it");
  args.AddOption("manager", 'm', "the panel's name").SetRequired();
  args.AddOption("version", 'v', "its version").SetParam();
  args.AddOption("id", 'i', "the template: REPOSITORY__NAME").SetRequired();
  args.AddOption("templates", 't', "the folder of all templates").SetRequired();
  args.AddOption("index", 'd', "the repository's index").SetRequired();
  try {
    args.Parse(argc, argv);
    const axo_proc::SingleInstance only("imgdeploy");
    const std::string dir = args["templates"];
    Install(ostemplate::Manage(args["manager"], args->Param("version"), dir, ""), args["id"], dir, args["index"]);
    return EXIT_SUCCESS;
  } catch (const std::exception& e) {
    std::cerr << e.what() << std::endl;
    return EXIT_FAILURE;
  }
}
