// A box's automatic answer. The mail server feeds each message to the program in files/etc/features/mail/responder.
#include <email/private.h>
#include <libaxo/axoemail.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axouser.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_email {
namespace {

// Both limits count bytes and not letters, so a text beyond ASCII reaches them sooner.
constexpr size_t LongestSubject = 500, LongestBody = 64 * 1024;

/// All of the answer that is the same for each sender.
std::string Answer(const std::string& address, const email::Responder& responder) {
  const std::string subject = responder->Subject == "" ? "Automatic reply" : responder->Subject.AsString();
  std::string text = "From: " + address + "\nSubject: " + str::Replace(axo_email::MakeValidSubject(subject), "\r", "") +
                     "\nMIME-Version: 1.0\nContent-Type: text/plain; charset=utf-8\n"
                     "Content-Transfer-Encoding: base64\n\n";
  // Inside the encoded text the lines end in CR LF, while the head above has bare line feeds. The
  // body "Hi" becomes "Hi\r\n" and is written as "SGkNCg==".
  const std::string body = str::base64::Encode(str::Replace(responder->Body + "\n", "\n", "\r\n"));
  // MIME allows 76 characters in a line of base64. With 100 characters the lines have 76 and 24,
  // as substr stops at the end.
  for (size_t at = 0; at < body.size(); at += 76) text += body.substr(at, 76) + "\n";
  return text;
}

// Shows and stores the answer of one box. Both ways go through Find, which also checks that the
// box belongs to somebody the session manages.
class ActionResponder : public tvo_api::FormAction {
 public:
  explicit ActionResponder(const Action* boxes) : FormAction("responder", axo_access::AccessUser, boxes) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return MayHaveMail(who); }

  void Get(Session& ses, const std::string& elid) const override {
    const email::Responder responder = Find(ses, elid);
    ses.NewNode("elid", elid);
    ses.NewNode("address", elid);
    for (const char* field : {"arenable", "arsubj", "arbody"})
      ses.NewNode(field, responder->FieldByName(field)->AsString());
  }

  void Set(Session& ses, const std::string& elid) const override {
    const email::Responder responder = Find(ses, elid);
    const std::string subject = str::Trim(Sent(ses, "arsubj", responder->Subject));
    // Stored without carriage returns, because Answer puts one before each line feed and would
    // otherwise double them.
    const std::string body = str::Replace(Sent(ses, "arbody", responder->Body), "\r", "");
    // The subject becomes a line of the letter's head, where a line break would start another
    // field. The bytes are compared unsigned: as signed ones, those of UTF-8 letters would be
    // negative and refused.
    if (subject.size() > LongestSubject || std::ranges::any_of(subject, [](unsigned char c) { return c < ' '; }))
      throw axo_err::Value("arsubj", subject, "mail_subject", "");
    if (body.size() > LongestBody) throw axo_err::Error("emailbox", "arbody");
    // Without this field in the request the answer stays on or off as it was.
    if (ses.Has("arenable")) responder->Enable = ses.Checked("arenable");
    responder->Subject = subject;
    responder->Body = body;
    responder->Post();
    ChangeResponder(responder);
  }

 private:
  /// A new row for a box that has none.
  static email::Responder Find(const Session& ses, const std::string& address) {
    const Box box = VisibleBox(ses, address);
    const auto responder = tvo_db::GetCache()->Get<tvo_db::EmailResponderTable>();
    // The new row exists only in memory until Set posts it, so looking at the form of a box
    // without an answer stores nothing.
    if (responder->DbFind("email=" + box->Id)) return responder;
    responder->New();
    responder->Email = box->Id;
    return responder;
  }
};

}  // namespace

// Writes the file for an answer that is switched on and removes it otherwise. A null cursor or one
// without a row counts as switched off, so a caller can clear the file without having a row.
void WriteAnswer(const std::string& address, const email::Responder& responder) {
  // Mail addresses are longer than file names, so the domain is a folder.
  const std::string folder =
      axo_file::ConcatPath(axo_cf::GetPath("email-responder-dir"), "answers", str::CRGetWord(address, '@'));
  const std::string path = axo_file::ConcatPath(folder, str::CGetWord(address, '@'));
  if (!responder || responder->Eof() || !responder->Enable) {
    if (axo_file::Exists(path)) new axo_job::RemoveFile(path);
    return;
  }
  // The group "mail" may enter the folder and read the file but change neither; other users get no
  // access.
  const axo_file::Attrs open(0750, 0, axo_user::GroupGid("mail")), readable(0640, 0, open.group());
  axo_file::MkDir(folder, &open);
  new axo_job::CreateFile(path, Answer(address, responder), &readable);
}

void MakeResponder(const tvo_api::Action* boxes) {
  new ActionResponder(boxes);
  // Puts the full stored address into "elid" before the action runs, so the form shows that one
  // even when a short name was given.
  new Guard("email.responder",
            [](Session& ses) { ses.SetParam("elid", email::GetEmailName(VisibleBox(ses, ses.Param("elid")))); });
}

}  // namespace tvopriv_email
