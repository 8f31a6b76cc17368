/*
 * Lists, shows, adds, changes and deletes the repositories of one catalogue, which a derived class
 * supplies through Load and the other virtual methods. Each handler that needs the repositories
 * calls Load for itself and owns what it gets, so no state is shared between requests. New and Set
 * both end in SaveRepo, which checks the location, stores it and fetches at once to try it out.
 * Refresh stands outside the class and turns the result of a fetch into a banner.
 */
#include <libsysimage/api/repo_pages.h>

using tvo_api::Session;

RepoPages::RepoPages(const tvo_api::Action* parent) : StdListAction("repo", axo_access::AccessAdmin, parent) {}

void RepoPages::List(Session& ses) const {
  const auto repos = Load();
  for (const auto& [name, repo] : repos->repos) {
    ses.NewElem();
    ses.AddChildNode("name", name);
    ses.AddChildNode("location", repo.location);
    ses.AddChildNode("default", DefaultMark(name, repo.builtin));
  }
}

void RepoPages::Get(Session& ses, const std::string& elid) const {
  // Without an id the form is for a new entry: there is nothing to fill in, and its name field
  // must stay.
  if (elid.empty()) return;
  const auto repos = Load();
  if (!repos->Exists(elid)) throw axo_err::Value("elid", elid);
  ses.NewNode("location", repos->GetLocation(elid));
  ses.xml.RemoveNodes("/doc/metadata/form/field[@name='name']");  // it stays
}

void RepoPages::Set(Session& ses, const std::string& elid) const {
  const auto repos = Load();
  // The name becomes that of a folder: only New decides on it.
  if (!repos->Exists(elid)) throw axo_err::Value("elid", elid);
  if (ses.Has("location")) SaveRepo(*repos, elid, ses.Param("location"));
}

void RepoPages::New(Session& ses) const {
  const std::string name = ses.Param("name");
  if (!IsGoodName(name)) throw axo_err::Value("name", name);
  const auto repos = Load();
  if (repos->Exists(name)) throw axo_err::Exists("name", name);
  SaveRepo(*repos, name, ses.Param("location"));
}

void RepoPages::SaveRepo(ostemplate::Repo& repos, const std::string& name, const std::string& location) const {
  if (location.empty()) throw axo_err::Value("location", location);
  for (const auto& [other, repo] : repos.repos)
    if (repo.location == location && other != name) throw axo_err::Exists("location", location);
  // Set has to come before UpdateCache, which works on the entries in `repos`, so that the new
  // location is tried out too. Only a failure of this very name is an error here; another
  // repository that fails in the same fetch doesn't stop the save.
  repos.Set(name, location);
  StringSet failed;
  repos.UpdateCache(Folder(), true, &failed);
  if (failed.contains(name)) throw axo_err::Error("quimbar", "bad_location", WantedFile(location));
}

void RepoPages::Del(Session&, const std::string& elid) const {
  if (Load()->Delete(elid)) OnDeleted(elid);
}

StringSet Refresh(Session& ses, ostemplate::Repo& repos, const std::string& folder, bool force,
                  const std::string& failure) {
  StringSet failed;
  repos.UpdateCache(folder, force, &failed);
  if (failed.empty()) {
    ses.NewBanner("recipe_update_success", Session::Banner::Info);
  } else {
    ses.NewBanner(failure, Session::Banner::Error).SetParam("repo", str::Join(failed, ", "));
  }
  return failed;
}
