/*
 * Works out the dates of a new key, records the key in the panel and turns DNSKEY and DS lines
 * into records that belong to it. The order matters: Send gives the key its id, and Parse copies
 * that id and the key tag into each record, so a key is sent before its records are parsed.
 */
#include <dns/tools/keys.h>
#include <dns/tools/tvodns_dnssec.h>

// The dates hang on activate_time: with a period of "12", a key activated on 1 January 2025
// becomes inactive on 1 January 2026. It is revoked OverlapDays before that and deleted
// OverlapDays after.
DnssecKey::DnssecKey(const std::string& domain, const KeyParam& param)
    : domain_id(domain),
      type(param.type),
      active(param.active),
      next_key(param.type == "ksk" && param.active),
      published(param.published),
      algorithm(param.algorithm),
      size(param.size),
      period(param.period),
      publish_time(param.publish_time),
      activate_time(param.activate_time),
      inactive_time(axo_date::DateTime(activate_time).AddMonth(str::Int(period))) {
  revoke_time = axo_date::DateTime(inactive_time).AddDays(-tvo_dns::OverlapDays);
  delete_time = axo_date::DateTime(inactive_time).AddDays(tvo_dns::OverlapDays);
}

void DnssecKey::Send(axo_client::Local& client) {
  DNS_TRACE();
  const StringMap fields = {{"core_dnssec_domain", domain_id},
                            {"identifier", identifier},
                            {"type", type},
                            {"active", str::OnOff(active)},
                            {"next_key", str::OnOff(next_key)},
                            {"published", str::OnOff(published)},
                            {"key_tag", key_tag},
                            {"algorithm", algorithm},
                            {"size", size},
                            {"period", period},
                            {"publish_time", Seconds(publish_time)},
                            {"activate_time", Seconds(activate_time)},
                            {"revoke_time", Seconds(revoke_time)},
                            {"inactive_time", Seconds(inactive_time)},
                            {"delete_time", Seconds(delete_time)}};
  // The records refer to the key by this id, so a reply without one is an error.
  id = client.Query("func=dnssec.key.edit&sok=ok", fields).value("id");
  if (id.empty()) throw axo_err::Error("fail_to_get_key_id");
}

DnssecRecord DnssecRecord::Parse(const DnssecKey& key, const std::string& name, std::string line) {
  DnssecRecord record{.domain_id = key.domain_id, .key_id = key.id, .record_name = name, .key_tag = key.key_tag};
  line = str::Trim(str::CGetWord(line, ';'));
  // Skips the owner, class and the type itself. If the type isn't there, the line runs empty and
  // so do the fields taken from it.
  while (!line.empty() && str::GetWord(line) != name) {
  }
  // "example.com. IN DS 4711 13 2 ABCD" gives tag 4711, algorithm 13, digest type 2 and data
  // "ABCD". A DS line thus replaces the key's own tag, which lets a caller compare the two; a
  // DNSKEY record keeps the key's.
  const auto fields = name == "DS" ? std::array{&record.key_tag, &record.algorithm, &record.digest_type}
                                   : std::array{&record.flags, &record.protocol, &record.algorithm};
  for (std::string* field : fields) *field = str::GetWord(line);
  record.data = line;
  return record;
}

// Fields that the type doesn't have go out empty: flags and protocol of a DS record, digest_type
// of a DNSKEY.
void DnssecRecord::Send(axo_client::Client& client) const {
  client.Query("func=dnssec.record.edit&sok=ok", StringMap{{"core_dnssec_domain", domain_id},
                                                           {"core_dnssec_key", key_id},
                                                           {"record_name", record_name},
                                                           {"key_tag", key_tag},
                                                           {"flags", flags},
                                                           {"protocol", protocol},
                                                           {"algorithm", algorithm},
                                                           {"digest_type", digest_type},
                                                           {"data", data}});
}

std::string Seconds(const axo_date::AccurateDateTime& time) {
  return str::Str(long(time));
}
