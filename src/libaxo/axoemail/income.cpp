#include <libaxo/axoemail/message.h>
#include <libaxo/axoemail_income.h>
#include <libaxo/axoerr.h>
#include <libaxo/axoproc/broken_pipe.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <openssl/x509v3.h>

#include <memory>

namespace axo_email {

namespace {

template <class T>
using Owner = std::unique_ptr<T, void (*)(T*)>;

// The library takes every certificate; nobody but the named server may get the password.
bool Proves(mailstream* stream, const std::string& server) {
  const Owner<carray> chain(mailstream_get_certificate_chain(stream), [](carray* list) {
    if (list) mailstream_certificate_chain_free(list);
  });
  if (!chain || carray_count(chain.get()) == 0) return false;
  const Owner<STACK_OF(X509)> certificates(sk_X509_new_null(),
                                           [](STACK_OF(X509) * all) { sk_X509_pop_free(all, X509_free); });
  for (unsigned i = 0; i < carray_count(chain.get()); ++i) {
    const auto* der = static_cast<MMAPString*>(carray_get(chain.get(), i));
    auto from = reinterpret_cast<const unsigned char*>(der->str);
    if (X509* certificate = d2i_X509(nullptr, &from, static_cast<long>(der->len)))
      sk_X509_push(certificates.get(), certificate);
  }

  const Owner<X509_STORE> store(X509_STORE_new(), X509_STORE_free);
  const Owner<X509_STORE_CTX> check(X509_STORE_CTX_new(), X509_STORE_CTX_free);
  X509_STORE_set_default_paths(store.get());
  X509_STORE_CTX_init(check.get(), store.get(), sk_X509_value(certificates.get(), 0), certificates.get());
  X509_STORE_CTX_set_default(check.get(), "ssl_server");
  const auto wanted = X509_STORE_CTX_get0_param(check.get());
  if (X509_VERIFY_PARAM_set1_ip_asc(wanted, server.c_str()) != 1)
    X509_VERIFY_PARAM_set1_host(wanted, server.c_str(), server.size());
  return X509_verify_cert(check.get()) == 1;
}

// A server may have a certificate for each of its names.
void NameServer(mailstream_ssl_context* context, void* server) {
  mailstream_ssl_set_server_name(context, static_cast<char*>(server));
}

}  // namespace

bool CheckResult(int code, const char* (*describe)(int)) {
  AXO_DEBUG(logger, "Res: %d: %s", code, describe ? describe(code) : "no description");
  return code == 0;
}

struct Pop3Server::Implementation {
  void Connect();
  void Read(unsigned index, std::vector<std::string>& out);

  std::string server, user, password;
  uint16_t port;
  int read_action;
  SecureType secure;
  // Messages are deleted when the session ends well.
  Owner<mailpop3> session{nullptr, [](mailpop3* session) {
                            const axo_proc::NoBrokenPipe quiet;
                            CheckResult(mailpop3_quit(session), maildriver_strerror);
                            mailpop3_free(session);
                          }};
};

Pop3Server::Pop3Server(const std::string& server, const std::string& user, const std::string& password, int port,
                       int read_action, SecureType secure)
    : impl_(new Implementation{server, user, password, static_cast<uint16_t>(port), read_action, secure}) {}

void Pop3Server::Implementation::Connect() {
  const axo_proc::NoBrokenPipe quiet;
  const auto must = [](int code, const char* error) {
    if (!CheckResult(code, maildriver_strerror)) throw axo_err::Error(error);
  };
  session.reset();
  Owner<mailpop3> fresh(mailpop3_new(0, nullptr), mailpop3_free);
  if (!fresh) throw axo_err::Error("email_can_not_create_pop3");
  const auto pop3 = fresh.get();
  axo_thread::SetStateC("pop3");
  if (secure == Plain || secure == StartTls)
    must(mailpop3_socket_connect(pop3, server.c_str(), port),
         secure == Plain ? "email_connect_error" : "email_connect_error_tls");
  else
    must(mailpop3_ssl_connect_with_callback(pop3, server.c_str(), port, NameServer, server.data()),
         "email_connect_error");
  if (secure == StartTls)
    must(mailpop3_socket_starttls_with_callback(pop3, NameServer, server.data()), "email_connect_error_tls");
  if (secure != Plain && !Proves(pop3->pop3_stream, server))
    throw axo_err::Error(secure == StartTls ? "email_connect_error_tls" : "email_connect_error");
  must(mailpop3_login(pop3, user.c_str(), password.c_str()), "email_auth_error");
  AXO_DEBUG(logger, "Auth response: %s", Text(pop3->pop3_response).c_str());
  session.reset(fresh.release());
}

void Pop3Server::Implementation::Read(unsigned index, std::vector<std::string>& out) {
  char* text = nullptr;
  size_t size = 0;
  if (!CheckResult(mailpop3_retr(session.get(), index, &text, &size), maildriver_strerror)) {
    AXO_LOG(logger, WARNING, "Can not fetch");
    return;  // and it stays on the server
  }
  const Owner<char> owner(text, mailpop3_retr_free);
  out.emplace_back(text, size);
  if (read_action != Delete) return;
  CheckResult(mailpop3_dele(session.get(), index), maildriver_strerror);
  AXO_DEBUG(logger, "Delete response: %s", Text(session->pop3_response).c_str());
}

void Pop3Server::Check() {
  impl_->Connect();
}

void Pop3Server::Get(std::vector<std::string>& out) {
  const axo_proc::NoBrokenPipe quiet;
  if (!impl_->session) impl_->Connect();
  carray* list = nullptr;
  if (!CheckResult(mailpop3_list(impl_->session.get(), &list), maildriver_strerror) || !list) {
    impl_->session.reset();
    throw axo_err::Error("email_connect_error");
  }
  AXO_DEBUG(logger, "%u", carray_count(list));
  for (unsigned i = 0; i < carray_count(list); ++i) {
    const auto* info = static_cast<mailpop3_msg_info*>(carray_get(list, i));
    if (!info || !info->msg_uidl || info->msg_deleted) continue;
    axo_thread::SetStateC("pop3");
    impl_->Read(info->msg_index, out);
  }
}

struct ImapServer::Implementation {
  using Attributes = Owner<clist>;

  void Connect();
  void Must(int code, const char* step) const;
  Attributes Fetch(uint32_t uid, std::initializer_list<mailimap_fetch_att*> wanted, int& code);
  void Read(const mailimap_msg_att& message, std::vector<std::string>& out);

  std::string server, user, password;
  uint16_t port;
  SecureType secure;
  Owner<mailimap> session{nullptr, [](mailimap* session) {
                            const axo_proc::NoBrokenPipe quiet;
                            mailimap_logout(session);
                            mailimap_free(session);
                          }};
};

ImapServer::ImapServer(const std::string& server, const std::string& user, const std::string& password, int port,
                       SecureType secure)
    : impl_(new Implementation{server, user, password, static_cast<uint16_t>(port), secure}) {}

void ImapServer::Implementation::Must(int code, const char* step) const {
  if (code <= MAILIMAP_NO_ERROR_NON_AUTHENTICATED) return;
  AXO_LOG(logger, WARNING, "%s", maildriver_strerror(code));
  throw axo_err::Error(step).add_param("code", long{code}).add_param("msg", maildriver_strerror(code));
}

void ImapServer::Implementation::Connect() {
  const axo_proc::NoBrokenPipe quiet;
  session.reset();
  Owner<mailimap> fresh(mailimap_new(0, nullptr), mailimap_free);
  if (!fresh) throw axo_err::Error("imap_alloc");
  const auto imap = fresh.get();
  axo_thread::SetStateC("imap");
  if (secure == Plain || secure == StartTls)
    Must(mailimap_socket_connect(imap, server.c_str(), port), "can_not_connect");
  else
    Must(mailimap_ssl_connect_with_callback(imap, server.c_str(), port, NameServer, server.data()), "can_not_connect");
  const char* tls_step = secure == StartTls ? "can_not_connect_tls" : "can_not_connect";
  if (secure == StartTls) Must(mailimap_socket_starttls_with_callback(imap, NameServer, server.data()), tls_step);
  if (secure != Plain && !Proves(imap->imap_stream, server)) Must(MAILIMAP_ERROR_SSL, tls_step);
  Must(mailimap_login(imap, user.c_str(), password.c_str()), "can_not_login");
  AXO_DEBUG(logger, "connected");
  session.reset(fresh.release());
}

// What one message is asked for, or all of them for 0.
ImapServer::Implementation::Attributes ImapServer::Implementation::Fetch(
    uint32_t uid, std::initializer_list<mailimap_fetch_att*> wanted, int& code) {
  const Owner<mailimap_set> set(uid ? mailimap_set_new_single(uid) : mailimap_set_new_interval(1, 0),
                                mailimap_set_free);
  const Owner<mailimap_fetch_type> type(mailimap_fetch_type_new_fetch_att_list_empty(), mailimap_fetch_type_free);
  for (const auto attribute : wanted) mailimap_fetch_type_new_fetch_att_list_add(type.get(), attribute);
  clist* list = nullptr;
  code = (uid ? mailimap_uid_fetch : mailimap_fetch)(session.get(), set.get(), type.get(), &list);
  return {list, [](clist* all) {
            if (all) mailimap_fetch_list_free(all);
          }};
}

void ImapServer::Implementation::Read(const mailimap_msg_att& message, std::vector<std::string>& out) {
  uint32_t uid = 0;
  for (const auto* item : Items<mailimap_msg_att_item>(message.att_list)) {
    if (item->att_type == MAILIMAP_MSG_ATT_ITEM_STATIC) {
      const auto& fixed = *item->att_data.att_static;
      if (fixed.att_type == MAILIMAP_MSG_ATT_UID) uid = fixed.att_data.att_uid;
    } else if (item->att_type == MAILIMAP_MSG_ATT_ITEM_DYNAMIC) {
      for (const auto* flag : Items<mailimap_flag_fetch>(item->att_data.att_dyn->att_list))
        if (flag->fl_type == MAILIMAP_FLAG_FETCH_OTHER && flag->fl_flag->fl_type == MAILIMAP_FLAG_SEEN) return;
    }
  }
  if (!uid) return;
  // Asked for so, the server marks it as seen.
  int code = 0;
  const auto answer = Fetch(uid, {mailimap_fetch_att_new_body_section(mailimap_section_new(nullptr))}, code);
  for (const auto* entry : Items<mailimap_msg_att>(answer.get())) {
    for (const auto* item : Items<mailimap_msg_att_item>(entry->att_list)) {
      if (item->att_type != MAILIMAP_MSG_ATT_ITEM_STATIC) continue;
      const auto& fixed = *item->att_data.att_static;
      if (fixed.att_type != MAILIMAP_MSG_ATT_BODY_SECTION) continue;
      const auto& section = *fixed.att_data.att_body_section;
      if (section.sec_body_part) out.emplace_back(section.sec_body_part, section.sec_length);
      return;
    }
  }
  AXO_LOG(logger, WARNING, "Can not fetch");
}

void ImapServer::Check() {
  impl_->Connect();
}

void ImapServer::Get(std::vector<std::string>& out) {
  const axo_proc::NoBrokenPipe quiet;
  if (!impl_->session) impl_->Connect();
  impl_->Must(mailimap_select(impl_->session.get(), "INBOX"), "can_not_select_inbox");
  AXO_DEBUG(logger, "INBOX selected");
  const auto* inbox = impl_->session->imap_selection_info;
  if (inbox && inbox->sel_has_exists && inbox->sel_exists == 0) return;  // asking for none is an error
  int code = 0;
  const auto messages = impl_->Fetch(0, {mailimap_fetch_att_new_uid(), mailimap_fetch_att_new_flags()}, code);
  impl_->Must(code, "can_not_fetch");
  if (!messages) AXO_LOG(logger, WARNING, "empty list");
  for (const auto* message : Items<mailimap_msg_att>(messages.get())) {
    axo_thread::SetStateC("imap");
    impl_->Read(*message, out);
  }
}

}  // namespace axo_email
