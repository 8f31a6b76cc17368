/*
 * Compares the key that a server shows with those a known_hosts file has for it, and adds or
 * replaces the entry where the action bits allow it. HostKeyTypes() runs before the handshake, to
 * choose the order of key types, and VerifyHostKey() after it. Both read the file anew and find
 * the host's lines with Parse(), which leaves the matching of names to the library. Save() uses
 * the same matching to decide which lines to rewrite.
 */
#include <libaxo/axofile.h>
#include <libaxo/axorpc/ssh/session.h>
#include <libaxo/axostr.h>

#include <vector>

namespace axo_rpc {

namespace {

using Key = Owner<ssh_key_struct, ssh_key_free>;
using Entry = Owner<ssh_knownhosts_entry, ssh_knownhosts_entry_free>;

const char DefaultTypes[] =
    "ssh-ed25519,ecdsa-sha2-nistp256,ecdsa-sha2-nistp384,ecdsa-sha2-nistp521,rsa-sha2-512,rsa-sha2-256,ssh-rsa";

std::string WithPort(const SSH::Implementation& ssh) {
  return "[" + ssh.host + "]:" + str::Str(ssh.port);
}

// What a line tells of the host, under its bare name or with the port. The library reads the line's names in lower
// case, and compares them with this one as it is.
Entry Parse(const SSH::Implementation& ssh, const std::string& line) {
  // Host "Box" with port 2222 is looked for as "box" and then as "[box]:2222".
  for (const auto& name : {str::Lower(ssh.host), str::Lower(WithPort(ssh))}) {
    ssh_knownhosts_entry* entry = nullptr;
    if (ssh_known_hosts_parse_line(name.c_str(), line.c_str(), &entry) == SSH_OK) return Entry(entry);
  }
  return {};
}

// GetWord cuts the first piece off the text it is given, which is why the text comes by value.
StringVector Lines(std::string text) {
  StringVector lines;
  while (!text.empty()) lines.push_back(str::GetWord(text, '\n'));
  return lines;
}

StringVector ReadKnown(const SSH::Implementation& ssh) {
  // No file yet means that no host is known, which is no error.
  if (!axo_file::Exists(ssh.known_hosts)) return {};
  try {
    return Lines(axo_file::Read(ssh.known_hosts));
  } catch (const axo_err::Error& e) {
    throw InternalErr("KnownHosts: Failed to read known_hosts file: " + std::string(e.what()));
  }
}

std::string TypeName(const ssh_key key) {
  return ssh_key_type_to_char(ssh_key_type(key));
}

// A line without the host: the rest of a list that it stood in, or nothing.
std::string Without(const SSH::Implementation& ssh, const std::string& line) {
  auto rest = line;
  // From "a,b TYPE KEY" this takes "a,b" and leaves "TYPE KEY" in `rest`. Without host a, the line
  // becomes "b TYPE KEY".
  auto names = str::GetWord(rest);
  std::string others;
  while (!names.empty()) {
    const auto name = str::GetWord(names, ',');
    // A pattern may cover other hosts as well, so it stays even when it matches this one. Each
    // other name is tried on a line of its own.
    const bool pattern = name.find_first_of("*?!") != std::string::npos;
    if (pattern || !Parse(ssh, name + " " + rest)) str::inpl::Append(others, name, ",");
  }
  return others.empty() ? "" : others + " " + rest + "\n";
}

// Puts the key in place of all that the file has of the host.
void Save(const SSH::Implementation& ssh, const ssh_key key, const char* comment) {
  char* text = nullptr;
  ssh_pki_export_pubkey_base64(key, &text);
  const Owner<char, ssh_string_free_char> owner(text);
  const bool bare = ssh.port == 22 || ssh.host_key_action & HostKeyNoPort;
  try {
    // The lock is held from the reading to the writing, so that lines which another holder added
    // before are not lost.
    axo_file::Lock file;
    file.DoLock(ssh.known_hosts, true);
    std::string all;
    // Lines that don't parse for this host, comments among them, are copied as they are.
    for (const auto& line : Lines(file.Read())) all += Parse(ssh, line) ? Without(ssh, line) : line + "\n";
    file.Write(all + (bare ? ssh.host : WithPort(ssh)) + " " + TypeName(key) + " " + text + " " + comment + "\n");
  } catch (const axo_err::Error& e) {
    throw InternalErr("KnownHosts: Failed to save hostkey to '" + ssh.known_hosts + "': " + e.what());
  }
}

}  // namespace

std::string HostKeyTypes(const SSH::Implementation& ssh) {
  std::string types;
  if (ssh.host_key_action > HostKeyNoCheck) {
    for (const auto& line : ReadKnown(ssh)) {
      const auto entry = Parse(ssh, line);
      if (!entry) continue;
      const auto type = TypeName(entry->publickey);
      // One RSA key serves three signature types, so a known "ssh-rsa" line puts the two SHA-2
      // ones in front of it.
      str::inpl::Append(types, type == "ssh-rsa" ? "rsa-sha2-512,rsa-sha2-256," + type : type, ",");
    }
  }
  return str::Append(types, DefaultTypes, ",");
}

void VerifyHostKey(const SSH::Implementation& ssh) {
  if (ssh.host_key_action <= HostKeyNoCheck) return;
  ssh_key shown = nullptr;
  ssh_get_server_publickey(ssh.session.get(), &shown);
  const Key key(shown);
  if (!key) throw InternalErr(ssh.Error());

  // Tells a changed key from a host never seen. One host may have several lines, so a key that
  // differs only moves on to the next line.
  bool known = false;
  for (const auto& line : ReadKnown(ssh)) {
    const auto entry = Parse(ssh, line);
    if (!entry) continue;
    known = true;
    if (ssh_key_cmp(entry->publickey, key.get(), SSH_KEY_CMP_PUBLIC) != 0) continue;
    AXO_LOG(ssh_logger, EXTINFO, "id=%s Hostkey verified", ssh.id.c_str());
    return;
  }
  AXO_LOG(ssh_logger, EXTINFO, "id=%s Hostkey %s", ssh.id.c_str(), known ? "mismatch" : "not found");
  // A known host with another key needs HostKeyAddOrReplace; for an unknown one either bit will
  // do.
  if (!(ssh.host_key_action & (known ? HostKeyAddOrReplace : HostKeyAddNew | HostKeyAddOrReplace)))
    throw Fail("hostkey", "", known ? "hostkey changed" : "hostkey not found");
  Save(ssh, key.get(), known ? "Replaced by libssh2" : "Added by libssh2");
  AXO_LOG(ssh_logger, EXTINFO, "id=%s Hostkey %s", ssh.id.c_str(), known ? "replaced" : "added");
}

// Has to be called before Connect(), which reads both values.
void SSH::EnableVerifyHostKey(const std::string& file, HostKeyAction action) {
  impl_->known_hosts = file;
  impl_->host_key_action = action;
}

}  // namespace axo_rpc
