// Dovecot asks for the password only when a session begins. Who may no longer log in has to be cut off.
#include <email/dovecot/dovecot.h>
#include <email/email.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <tvoapi/execute.h>

namespace tvopriv_mxmod_dovecot {
namespace {

/// The boxes whose sessions end with the thread's work: a command for each would take minutes for a large domain.
class Farewell : public axo_job::SafeJob {
 public:
  static Farewell& Get(const std::string& doveadm) { return current_ ? *current_ : *new Farewell(doveadm); }
  ~Farewell() override { current_ = nullptr; }

  void Add(const std::string& address) {
    constexpr size_t Enough = 50'000;  // a shell's line has 128 KiB
    if (patterns_.empty() || patterns_.back().size() > Enough) patterns_.emplace_back();
    patterns_.back() += " -e " + axo_proc::Escape(address);
  }

 private:
  explicit Farewell(const std::string& doveadm) : doveadm_("timeout 10 " + axo_proc::Escape(doveadm)) {
    current_ = this;
  }

  // The command runs a second later, when Dovecot knows the new lines.
  void onCommit() override {
    for (const std::string& boxes : patterns_) {
      tvo_api::ExecuteLater(doveadm_ + " who -1 | cut -d' ' -f1 | sort -u | grep -xF" + boxes +
                            " | xargs -d '\\n' -rn1 " + doveadm_ + " kick");
      tvo_api::ExecuteLater("setsid -f timeout 60 etc/features/mail/log_out.sh" + boxes + " >/dev/null 2>&1");
    }
  }

  static inline thread_local Farewell* current_ = nullptr;

  const std::string doveadm_;
  StringVector patterns_;
};

}  // namespace

void DovecotInterface::EndSessions(const Box& box) {
  Farewell::Get(doveadm_).Add(email::GetEmailName(box));
}

}  // namespace tvopriv_mxmod_dovecot
