/*
 * Carries out the actions a panel user can start from a site: entering its owner's account,
 * opening its folder or address, editing its configuration as text, measuring its size, writing or
 * removing a file below its root. They start by looking up the site named in the request, and take
 * its owner and folder from the stored row instead of from the request. Some then hand over to
 * another panel function or reply with an address. The check for the DDoS shield needs no site and
 * asks the table directly.
 */
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/action_webdomain.h>
#include <web/webdomain/docroot.h>
#include <web/webdomain/events.h>

// The small functions around a site.
namespace tvopriv_action_webdomain {
namespace {

// An empty value counts as a missing one, and the error names the parameter.
std::string Required(const Session& ses, const std::string& name) {
  const std::string value = ses.Param(name);
  if (value.empty()) throw axo_err::Value(name, value);
  return value;
}

}  // namespace

// Expects the name as it is stored, in punycode, and decodes it only for the error. A caller that
// gets a readable name has to encode it first, as Go does. The site is searched through the list's
// own cursor and FindAndCheck.
SiteCursor ActionWebDomain::RequireSite(Session& ses, const std::string& name) const {
  const Record site = GetCursor();
  if (!FindAndCheck(ses, site, name)) throw axo_err::Missed("webdomain", str::puny::Decode(name));
  return site;
}

void ActionWebDomain::Su::Execute(Session& ses) const {
  const UserCursor owner = GetOwner(list_->RequireSite(ses, ses.Param("elid")));
  ses.xml = tvo_api::Submit(ses, "su", {{"elid", owner->Name}});
}

void ActionWebDomain::File::Execute(Session& ses) const {
  const SiteCursor site = list_->RequireSite(ses, ses.Param("elid"));
  // The folder becomes part of a query string, so it is escaped: a "&" in it would otherwise begin
  // another parameter.
  ses.Ok(Session::OkList, "func=file&path=" + str::url::Encode(site->DocRoot));
}

void ActionWebDomain::Plain::Get(Session& ses, const std::string& elid) const {
  const UserCursor owner = GetOwner(list_->RequireSite(ses, elid));
  ses.SetParam("owner", owner->Name);
  ses.SetIParam("owner", owner->Id);
  // Below Super the form can be read but not sent. This only concerns the form; Set refuses the
  // save by itself.
  if (ses.auth.level() >= axo_access::Super) return;
  if (const auto form = ses.xml.GetNode("/doc/metadata/form")) form.SetProp("nosubmit", "yes");
}

// The servers read it as root: with a line for a log, say, its writer becomes root too.
void ActionWebDomain::Plain::Set(Session& ses, const std::string& elid) const {
  if (ses.auth.level() < axo_access::Super) throw axo_err::Access("function", name());
  // Looks the site up and puts the owner into the request for a save as well.
  Get(ses, elid);
}

// After the text is saved, the site itself is saved by a request that names nothing but the site.
// If the test of the configuration fails there, the error is rewritten to point at the input field
// that holds the text.
void EventMergePlain::AfterExecute(Session& ses) const {
  if (!ses.IsSubmitted()) return;
  try {
    tvo_api::Submit("webdomain.edit", {{"elid", ses.Param("elid")}});
  } catch (const axo_err::Error& error) {
    if (error.type() != "web" || error.object() != "configtest") throw;
    const std::string apache = axo_cf::GetPath("apache-vhosts");
    // The slash keeps a neighbouring folder out: with "/etc/apache/vhosts", the file
    // "/etc/apache/vhosts/a.conf" belongs to apache_data, but "/etc/apache/vhosts-old/a.conf" does
    // not. Without a path for Apache the answer is nginx_data.
    const bool is_apache = !apache.empty() && error.value().starts_with(axo_file::GoodPath(apache) + "/");
    throw axo_err::Error("web", "plainconfigtest", error.xml().GetNode("//param[@name='res']").Str())
        .add_param("input", is_apache ? "apache_data" : "nginx_data");
  }
}

void ActionWebDomain::WebDomainsStat::Execute(Session& ses) const {
  const SiteCursor site = list_->RequireSite(ses, str::puny::Encode(ses.Param("elid")));
  ses.Ok(Session::OkBlank, "http://" + site->Name.AsString() + "/webstat/");
}

void ActionWebDomain::Go::Execute(Session& ses) const {
  const SiteCursor site = list_->RequireSite(ses, str::puny::Encode(ses.Param("elid")));
  std::string url = (site->Secure ? "https://" : "http://") + str::puny::Decode(site->Name);
  if (const std::string port = site->SslPort; site->Secure && port != "443") url += ":" + port;
  ses.Ok(Session::OkBlank, url);
}

void ActionWebDomain::GetSize::Execute(Session& ses) const {
  datapass::SizeDescr total;
  StringSet seen;  // one that is named thousands of times would keep a processor busy for hours
  const std::string names = ses.Param("elids");
  // GetElid moves the place on, which is why the loop has no step of its own. An empty list leaves
  // both totals at 0.
  for (size_t place = 0; place < names.size();) {
    const SiteCursor site = GetDomain(ses, axo_session::GetElid(names, place));
    // Compares the stored name, not the text of the request. For "a, b, a" the folders of a and b
    // are measured once each.
    if (!seen.insert(site->Name).second) continue;
    const UserCursor owner = GetOwner(site);
    const auto size = datapass::GetSize(owner->Name, datapass::FolderOfProgram(owner, site->DocRoot));
    total.whole_size += size.whole_size;
    total.owner_size += size.owner_size;
  }
  ses.NewNode("whole_size", std::to_string(total.whole_size));
  ses.NewNode("owner_size", std::to_string(total.owner_size));
}

void ActionWebDomain::PassRedirect::GetNameAndOwner(Session& ses, std::string& name, std::string& owner) const {
  const SiteCursor site = GetDomain(ses, ses.Param("elid"));
  name = site->Name;
  owner = GetOwner(site)->Name;
}

void ActionCheckDdos::Execute(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // The node is there only if some site has the shield; its absence means no.
  if (tvo_db::GetCache()->Get<Domain>()->DbFind("ddosshield = 'on'")) ses.NewNode("ddos", "on");
}

void ActionWebdomainFileManage::Execute(Session& ses) const {
  const std::string type = Required(ses, "type"), action = Required(ses, "action");
  const std::string domain = Required(ses, "domain_name"), file = Required(ses, "file_name");
  const SiteCursor site = GetDomain(ses, domain);
  // Any other action gets a plain success and changes nothing. By then the four parameters and the
  // site have been checked, but not yet the type and the file name.
  if (action != "create" && action != "delete") return ses.Ok();
  if (!folders_.contains(type)) throw axo_err::Value("type", type);
  // It must be a single name, so that the file lands directly in the folder chosen by the type and
  // not above or below it.
  if (file == "." || file == ".." || file.find('/') != std::string::npos) throw axo_err::Value("file_name", file);

  const UserCursor owner = GetOwner(site);
  const std::string path = axo_file::ConcatPath(site->DocRoot, folders_.at(type));
  if (action == "create") {
    // The folders on the way and the file get the same owner and mode.
    const auto attrs = OwnedBy(owner, 0755);
    new axo_job::safe::CreateFile(safe_file::JobCreateOddDirAbs(owner, path, attrs), file, ses.Param("content"), attrs);
  } else if (const auto folder = safe_file::OpenDir(owner->GetHome(), owner->GetHomeRelPath(path))) {
    new axo_job::safe::RemoveFile(folder, file);
  }
  ses.Ok();
}

}  // namespace tvopriv_action_webdomain
