#pragma once
#include <libaxo/axoclient.h>
#include <libaxo/axodate.h>

#include <string>

/// What the caller decides about a new key.
struct KeyParam {
  std::string type;  // "ksk" or "zsk"
  bool active = false;
  bool published = false;  // the parent zone has a DS record of it
  std::string algorithm;
  std::string size;
  std::string period;  // months
  axo_date::DateTime publish_time;
  axo_date::DateTime activate_time;
};

/// A key on its way: built from its parameters, made by a back-end, recorded in the panel.
class DnssecKey {
 public:
  DnssecKey(const std::string& domain_id, const KeyParam& param);
  /// Records it, and learns its id.
  void Send(axo_client::Local& client);

  std::string id;
  std::string domain_id;
  std::string identifier;  // the back-end's name for it
  std::string type;
  bool active;
  bool next_key;  // it has a successor, as a zone's first KSK has from the start
  bool published;
  std::string key_tag;
  std::string algorithm;
  std::string size;
  std::string period;
  axo_date::DateTime publish_time, activate_time, revoke_time, inactive_time, delete_time;
};

/// A DNSKEY or DS record of a key.
struct DnssecRecord {
  /// From a line as in a zone's file; `name` is its type. The key has been sent.
  static DnssecRecord Parse(const DnssecKey& key, const std::string& name, std::string line);
  void Send(axo_client::Client& client) const;

  std::string domain_id, key_id, record_name, key_tag, flags, protocol, algorithm, digest_type, data;
};

/// As the panel takes a time.
std::string Seconds(const axo_date::AccurateDateTime& time);
