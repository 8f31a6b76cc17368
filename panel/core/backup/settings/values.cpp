#include <backup_common/kit/side_files.h>
#include <core/backup/state.h>
#include <libaxo/axofile.h>
#include <libaxo/axorpc_s3.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <storage/names.h>
#include <storage/storage.h>
#include <tvoapi/convert.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>
#include <map>

#include "form.h"

// What the form computes anew while it is filled in.
namespace backup2 {
namespace {

using tvo_api::Session;

std::string GetWarning(const Session& ses, const std::string& name, const std::string& value) {
  const tvo_api::Messages words(ses.conn.lang(), ses.action.name(), false);
  return str::Replace(words.Msg(name), StringMap{{"__value__", value}});
}

/// An empty one hides its field.
void AddWarning(Session& ses, const std::string& name, const std::string& text) {
  ses.NewNode("show_" + name, text.empty() ? "" : "yes");
  ses.NewNode(name, text);
}

StringVector PresentBackups(const Session& ses) {
  StringVector files;
  if (const std::string folder = GetLocalDir(ses.auth); !folder.empty())
    GetInfoFiles(files, folder, false, ses.auth.level() == axo_access::User ? ses.auth.name() : "", "");
  return files;
}

/// Backups that are there already would have to go.
void CompareSize(Session& ses, const std::string& limit) {
  const bool local = ses.Param("storage_type") == "stype_local";
  const auto bytes = tvo_api::GetConverter("bytes", ses.conn.lang());
  std::map<std::string, long long> used;  // on each server of its own
  for (const auto& file : PresentBackups(ses)) {
    StringMap info = GetInfo(file);
    used[local ? info["node"] : "local"] += str::Int64(info["size"]);
  }
  long long most = 0;
  for (const auto& [place, size] : used) most = std::max(most, size);
  const bool enough = str::Int64(bytes->Encode(limit)) >= most;
  AddWarning(ses, "wsize_limit", enough ? "" : GetWarning(ses, "wsize_limit", bytes->Decode(str::Str(most))));
}

/// What is beyond the numbers goes as soon as the form is sent. Some full ones stay for the daily ones that need them.
void CompareCounts(Session& ses) {
  std::map<std::string, std::pair<long, long>> present;  // of each user, full and daily ones
  for (const auto& file : PresentBackups(ses)) {
    StringMap info = GetInfo(file);
    const std::string name = axo_file::Name(file);
    if (name.starts_with("custom.") || !info.contains("finished")) continue;
    auto& [full_ones, daily_ones] = present[GetUserName(name)];
    ++(info["type"] == "full" ? full_ones : daily_ones);
  }
  const auto beyond = [&present](const std::string& most_full, const std::string& most_daily) {
    const long full = str::Int(most_full), daily = str::Int(most_daily);
    long going = 0;
    for (const auto& [user, count] : present) {
      if (full) going += std::max(0L, count.first - full);
      if (full || daily) going += std::max(0L, count.second - std::max(daily, 1L));  // the newest one always stays
    }
    return going;
  };
  std::string daily = Choice(ses).count_limit;
  const std::string full = str::GetWord(daily, ':');
  const long going = beyond(ses.Param("full_count"), ses.Param("daily_count"));
  const bool more = going > beyond(full, daily);  // some go every night
  AddWarning(ses, "wcount_limit", more ? GetWarning(ses, "wcount_limit", str::Str(going)) : "");
}

/// The next name of ours that no bucket has.
std::string NextBucket(const StringVector& buckets) {
  const std::string prefix = tvo_api::GetAxoName() + "-";
  long last = 0;
  for (const auto& bucket : buckets)
    if (str::StartsWith(bucket, prefix)) last = std::max(last, str::Int(bucket.substr(prefix.size())));
  return str::Format("%s%03ld", prefix.c_str(), last + 1);
}

/// Many keys may only use the one bucket that they were made for: it stays, or its name is typed.
void OfferStoredBucket(Session& ses) {
  const BackupToken token = Choice(ses).token;
  std::string rest = IsS3Type(token.Type()) ? token.GetParam("token") : "";
  for (int before = 0; before < 2; ++before) str::GetWord(rest, ':');  // the key's two parts
  const std::string stored = str::GetWord(rest, ':');
  ses.NewSelect("bucket_amazon");
  ses.AddChildNode("msg", "*");
  if (!stored.empty()) ses.AddChildNode("val", stored);
}

void ListBuckets(Session& ses) {
  if (!ChoosesStorage(ses)) return OfferStoredBucket(ses);
  const bool s3 = ses.Param("storage_type") == "stype_s3";
  const std::string id = ses.Param("id_amazon"), secret = ses.Param("secret_amazon");
  std::string url = s3 ? ses.Param("url_s3") : "";
  const std::string service = url, model = s3 ? ses.Param("bucket_addressing_model") : "";
  if (id.empty() || secret.empty() || (s3 && (url.empty() || !test::Url(url)))) return;

  StringVector buckets;
  std::string refusal;
  try {
    refusal = axo_rpc::S3(axo_rpc::S3::GetToken(id, secret, "", model, service)).GetBucketsList(buckets);
  } catch (const axo_err::Error& error) {  // the form can still be changed
    refusal = error.value().find(':') == std::string::npos ? ":" + error.value() : error.value();
  }
  if (!refusal.empty()) {
    str::GetWord(refusal, ':');
    AddWarning(ses, "wbucket", GetWarning(ses, "wbucket_list", str::Trim(refusal)));
    return OfferStoredBucket(ses);
  }
  std::string wanted = ses.Param("bucket_name");
  ses.NewSelect("bucket_amazon");
  ses.AddChildNode("msg", "*");
  for (const auto& bucket : buckets) ses.AddChildNode("val", bucket);
  if (std::find(buckets.begin(), buckets.end(), wanted) != buckets.end()) {
    ses.NewNode("bucket_amazon", wanted);
    wanted.clear();
  }
  ses.NewNode("bucket_name", wanted.empty() ? NextBucket(buckets) : wanted);
  AddWarning(ses, "wbucket", "");
}

}  // namespace

void ActionBackupSettings::SetValues(Session& ses, const std::string& field, const std::string& value) const {
  if (field == "full_count" || field == "daily_count") return CompareCounts(ses);  // an empty one counts, too
  if (value.empty()) return;
  if (field == "take_over") {
    if (ses.Checked(field))
      for (const char* limit : Limits) ses.NewNode(limit, "");
  } else if (field == "storage_type" || field == "path_local") {
    // Only where a limit was suggested: one that somebody has set stays.
    if (ses.auth.level() < axo_access::Admin || HasBackup()) return;
    SetSizeLimit(ses, field == "path_local" ? "stype_local" : value, ses.Param("path_local"));
    // It goes straight into the field, where nobody reads 4262131712 as 4 GiB.
    const auto limit = ses.GetNode("size_limit");
    if (const std::string bytes = limit.Str(); !bytes.empty())
      limit.SetContent(tvo_api::GetConverter("bytes", ses.conn.lang())->Decode(bytes));
  } else if (field == "size_limit") {
    CompareSize(ses, value);
  } else {
    ListBuckets(ses);
  }
}

}  // namespace backup2
