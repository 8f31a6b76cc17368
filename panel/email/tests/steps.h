/*
 * Plays a seeded run of random panel requests and keeps a model of domains, boxes and accounts
 * beside the real server. A step enters a change in the model once the panel seems to have carried
 * it out. Now and then Compare sends letters and tries passwords from outside; Follow works out
 * from the model where each letter has to end, and Expect adds that to what earlier letters left
 * behind. CompareBoxes then holds these expectations against the files on the server, as two
 * sorted lists of lines. Since expectations pile up over the whole run, a later step that loses an
 * old letter is noticed as well.
 */
#pragma once
#include <libaxo/axostr.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <map>
#include <random>

#include "mailkit.h"

// Customers and administrators change domains, boxes and accounts in any order. After some steps each address gets a
// letter, and all letters ever sent have to lie where the forms promise it, once and nowhere else. A test program
// includes this and names its server; see mailkit.h. Longer and other trials: MAIL_SEED=7 MAIL_STEPS=200.
namespace mailkit {

class Steps : public MailTest {
 protected:
  static void SetUpTestSuite() {
    MailTest::SetUpTestSuite();
    // Answers and complaints go to the senders of the letters, who are all in one box.
    AddDomain("back.example", "defaction=redir_email redirval=back@back.example");
    AddBox("back@back.example");
    for (const char* user : {"kim", "lee"}) AddUser(user, Limits);
    // This box stays as it is, and its mail has to come whatever the others do.
    AddBox("calm@back.example", "aliases=calmer");
    const std::string far = "python3 " + testkit::SourceDir() + "/panel/email/tests/far_host.py ";
    // The touch creates both files, so that sort and cat find them even if nothing has been
    // written yet.
    Sh("(" + far + "dns & ip netns exec outside " + far + "smtp &) >/dev/null 2>&1; touch /tmp/far.letters /tmp/calm");
    ASSERT_TRUE(Settled());
    ASSERT_TRUE(Soon(LogsIn("calm@back.example")));
    // It runs in the background during the whole test. /tmp/ended appears when the script is over,
    // which CompareBoxes waits for at the end.
    Sh("({ ip netns exec outside python3 " + Script(Calm) + " >/tmp/calm 2>&1; touch /tmp/ended; } &) >/dev/null 2>&1");
  }

  // The same seed gives the same requests, but the moments of kills and background passes still
  // vary. The run stops at the first failure, and the last step is compared in any case, unless
  // something has failed before.
  void Play(unsigned seed, int steps) {
    random_.seed(seed);
    for (int i = 1; i <= steps && !HasFailure(); ++i) {
      Step();
      if (Below(5) == 0 || i == steps) Compare(i == steps);
    }
    if (HasFailure()) ADD_FAILURE() << "seed " << seed << ", after" << steps_;
  }

 private:
  static constexpr char Limits[] = "limit_emaildomains= limit_emails=";
  // One name lies below another, which matters to AddDomainStep and HandOn.
  static inline const StringVector Domains = {"x.example", "sub.x.example", "xn--tg-via.example"};
  static inline const StringVector Names = {"a", "b", "a+b", "c.d"};

  // -- What the forms promise.

  struct Box {
    // The old password is kept to show that it no longer works: AddLogIns tries it but doesn't
    // expect an answer.
    std::string password, old_password;
    StringSet aliases, forwards;
    bool only_forwards = false, active = true, replies = false;
    // Ids of the letters that have to lie here. They vanish from the model with the box, so nobody
    // looks for them after a deletion.
    StringVector letters;
  };
  struct Domain {
    // The target is an address for redir_email, a domain for redir_domain, and otherwise empty.
    std::string owner, action = "error", target;
    bool active = true;
    std::map<std::string, Box> boxes;
  };
  /// What becomes of a letter. Boxes are named by their addresses.
  struct Ways {
    StringSet kept, replies;
    StringSet far;             // other servers' addresses
    StringSet only_forwarded;  // boxes that keep nothing
    StringSet back;            // some of them, to which it has come back: they may keep it after all
    StringSet refused;         // addresses on the way that take nothing, so the sender may hear of them
    // Boxes, and names without a box, that the letter has already passed. This ends loops.
    StringSet seen;
    // It leaves when it is sent on to, or addressed to, a domain that the model doesn't have.
    bool thrown_away = false, meets_suspended = false, leaves = false;

    // Whether the letter gets anywhere at all. Throwing it away on request counts, but a box that
    // only forwards doesn't.
    bool Ends() const { return !kept.empty() || !far.empty() || thrown_away; }
  };

  bool IsOn(const Domain& domain) const { return domain.active && accounts_.at(domain.owner); }

  // Finds the box for a name, or gives an empty string. The whole name goes first, as a box or an
  // alias, and then the part before the plus: a+b finds a box a+b if there is one, and otherwise
  // box a.
  static std::string NameIn(const Domain& domain, const std::string& name) {
    for (const auto& [box, content] : domain.boxes)
      if (box == name || content.aliases.contains(name)) return box;
    return name.find('+') == std::string::npos ? "" : NameIn(domain, str::CGetWord(name, '+'));
  }

  Ways WaysOf(const std::string& address) const {
    Ways ways;
    Follow(address, ways);
    return ways;
  }

  void Follow(const std::string& address, Ways& ways) const {
    const std::string name = str::CGetWord(address, '@'), host = str::CRGetWord(address, '@');
    // This has to come before the search, as far.example isn't in domains_ and would count as
    // refused.
    if (host == "far.example") return void(ways.far.insert(address));
    const auto found = domains_.find(host);
    if (found == domains_.end() || !IsOn(found->second)) {
      (found == domains_.end() ? ways.leaves : ways.meets_suspended) = true;
      return void(ways.refused.insert(address));
    }
    const Domain& domain = found->second;
    // Aliases and plus names are turned into the address of their box here, so that a box reached
    // by two names is still one box.
    const std::string box_name = NameIn(domain, name), box_address = box_name + "@" + host;
    if (box_name.empty()) {
      if (!ways.seen.insert(address).second || domain.action == "error") return void(ways.refused.insert(address));
      if (domain.action == "ignore") ways.thrown_away = true;
      if (domain.action == "redir_email") Follow(domain.target, ways);
      if (domain.action == "redir_domain") Follow(name + "@" + domain.target, ways);
      return;
    }
    const Box& box = domain.boxes.at(box_name);
    // The box may have been met in a loop or through another recipient. It gets no second copy,
    // and its forwards aren't followed again.
    if (!ways.seen.insert(box_address).second) {
      if (box.only_forwards) ways.back.insert(box_address);
      return;
    }
    // A suspended box neither keeps, forwards nor replies.
    if (!box.active) return void(ways.refused.insert(address));
    (box.only_forwards ? ways.only_forwarded : ways.kept).insert(box_address);
    if (box.replies) ways.replies.insert(box_address);
    for (const std::string& target : box.forwards) Follow(target, ways);
  }

  // -- The letters.

  using Letters = std::map<std::string, StringVector>;  // by their subjects, with the recipients

  // Letters go out only after the server has settled, so that they meet the state that the model
  // describes.
  void Compare(bool is_last) {
    steps_ += "\n  compared";
    ASSERT_TRUE(Settled());
    // One to each address, and one to all.
    Letters letters;
    // The reference stays valid while further letters are added, since a std::map doesn't move its
    // elements.
    StringVector& all = letters[NewId()];
    for (const std::string& host : Domains)
      for (const std::string& name : Names) {
        // An address straight in a suspended domain is still tried, as nothing has been seen on
        // its way. Left out are those that reach such a domain through a name that works.
        const std::string address = name + "@" + host;
        // Exim sends back what is forwarded to a suspended domain. The others keep it for some days.
        if (const Ways ways = WaysOf(address); server.software != "exim" && ways.meets_suspended && !ways.seen.empty())
          continue;
        // Three domains and four names make at most 12 addresses, and so at most 13 letters.
        all.push_back(address);
        letters[NewId()] = {address};
      }
    std::string tasks;
    for (const auto& [id, to] : letters) tasks += "letter " + id + " " + str::Join(to, " ") + "\n";
    const StringSet log_ins = AddLogIns(tasks);
    testkit::WriteFile("tasks", tasks);
    // A temporary refusal of one recipient makes the script try the whole letter again. Ids that
    // end in 1 are sent in capitals, but the answers name the address as the model spells it.
    auto answers = str::Split<StringSet>(Sh("ip netns exec outside python3 " + Script(Outside)), "\n");
    for (const auto& [id, to] : letters) Expect(id, to, answers);
    // Expect has taken out the answers about letters. What is left has to be exactly the log-ins
    // and senders that should work, so an old password that still opens a box shows up here.
    EXPECT_THAT(answers, testing::ContainerEq(log_ins));
    CompareBoxes(is_last);
  }

  /// Adds a task for each password, and returns what has to work.
  StringSet AddLogIns(std::string& tasks) const {
    // The lines have to match what the script prints, letter for letter: a task "sender" names all
    // domains at once, but is answered by one line for each domain that was accepted.
    StringSet work;
    for (const auto& [host, domain] : domains_)
      for (const auto& [name, box] : domain.boxes) {
        const std::string address = name + "@" + host;
        if (!box.old_password.empty()) tasks += "login " + address + " " + box.old_password + "\n";
        tasks += "login " + address + " " + box.password + "\n";
        // The log-in is still tried, and has to fail. No sender task follows, because a failed
        // log-in there would end the whole script.
        if (!IsOn(domain) || !box.active) continue;
        work.insert("login " + address + " " + box.password);
        // Whoever has logged in sends as no other account's domain.
        tasks += "sender " + address + " " + box.password + " " + str::Join(Domains, " ") + "\n";
        // A domain that nobody has here is open to every sender.
        for (const std::string& as : Domains)
          if (!domains_.contains(as) || domains_.at(as).owner == domain.owner)
            work.insert("sender " + address + " " + as);
      }
    return work;
  }

  /// Takes the letter's answers out, and notes where it has to be from now on.
  void Expect(const std::string& id, const StringVector& to, StringSet& answers) {
    // Shared by all recipients, so that a box which several of them lead to is expected to have
    // the letter once.
    Ways all;
    for (const std::string& address : to) {
      const Ways ways = WaysOf(address);
      const bool is_taken = answers.erase("taken " + id + " " + address),
                 is_here = domains_.contains(str::CRGetWord(address, '@'));
      // What only leads to nobody may be refused, or come back.
      if (ways.Ends() || (ways.only_forwarded.empty() && !(ways.leaves && is_here))) {
        // Here the answer is certain: the address is taken if the letter ends somewhere, and
        // refused if not.
        EXPECT_EQ(is_taken, ways.Ends()) << address;
      } else if (is_taken && ways.back.empty()) {
        // The server has taken a letter that reaches nobody, such as one for a box that only
        // forwards to a refused address. Its sender must then be told.
        returned_.insert(id + " comes back");
      }
      // Recipients that were refused get nothing, so their ways don't count.
      if (is_taken) Follow(address, all);
    }
    // Some way failed, perhaps beside others that worked. A notice is allowed then, but not
    // demanded.
    if (!all.refused.empty()) may_return_.insert(id + " comes back");
    for (const std::string& address : all.kept) BoxOf(address).letters.push_back(id);
    for (const std::string& address : all.far) elsewhere_.insert(id + " " + address);
    for (const std::string& address : all.replies) elsewhere_.insert(id + " hears from " + address);
    // Written without the owner, since CompareBoxes cuts the owner off before it looks here.
    for (const std::string& address : all.back) may_be_kept_.insert(address + " " + id);
  }

  void CompareBoxes(bool is_last) {
    // Ends the calm sender first and waits for it, as otherwise letters could still arrive during
    // the count.
    if (is_last) Sh("touch /tmp/enough; timeout 90 sh -c 'until [ -e /tmp/ended ]; do sleep 1; done'; sleep 2");
    const std::string others = is_last ? "grep ." : "grep -v calm@";
    // The queue has to be empty. Before the end, letters to calm@ are overlooked, because new ones
    // keep coming.
    ASSERT_TRUE(
        Delivered(". etc/features/mail.sh; " + server.software + "_queue >/tmp/queue; ! " + others + " /tmp/queue"));
    StringVector wanted(elsewhere_.begin(), elsewhere_.end());
    for (const auto& [host, domain] : domains_)
      for (const auto& [name, box] : domain.boxes)
        for (const std::string& id : box.letters) wanted.push_back(domain.owner + " " + name + "@" + host + " " + id);
    // For "unsure calm12" the letter calm12 may be there or not. A lasting refusal was printed as
    // an error, which matches no letter and therefore appears among the lost.
    for (const auto& line : str::Split<StringVector>(is_last ? Sh("cat /tmp/calm") : "", "\n")) {
      if (line.starts_with("unsure "))
        may_be_kept_.insert(str::CRGetWord(line));
      else
        wanted.push_back(line);
    }

    // Two boxes may each send a copy to the same address elsewhere.
    auto there = str::Split<StringVector>(Sh("sort -u /tmp/far.letters; python3 " + Script(Inside)), "\n");
    // This has to precede the removal below, which also takes out notices that are in may_return_.
    for (const std::string& line : returned_)
      EXPECT_TRUE(std::ranges::count(there, line)) << "nobody has got it, and its sender doesn't know: " << line;
    std::erase_if(there, [&](const std::string& line) {
      return may_return_.contains(line) || may_be_kept_.contains(line.substr(line.find(' ') + 1)) ||
             (!is_last && line.starts_with("calm "));
    });
    // set_difference needs both lists sorted, and it counts repetitions: a letter that lies twice
    // in a box but is wanted once is left over in strange.
    std::ranges::sort(wanted);
    std::ranges::sort(there);
    StringVector lost, strange;
    std::ranges::set_difference(wanted, there, std::back_inserter(lost));
    std::ranges::set_difference(there, wanted, std::back_inserter(strange));
    EXPECT_THAT(lost, testing::IsEmpty());
    EXPECT_THAT(strange, testing::IsEmpty());
  }

  /// Sends letters one after the other, and prints which were taken. Of one whose session has broken nobody knows.
  static constexpr char Calm[] = R"(import os, smtplib, time
for number in range(9999):
  if os.path.exists('/tmp/enough'): break
  time.sleep(.3)
  try:
    with smtplib.SMTP('198.51.100.1', 25, 'client.outside.example', timeout=60) as server:
      server.sendmail('calm@far.example', 'calmer@back.example', 'Subject: calm%d\n\nText\n' % number)
      print('calm calm%d' % number, flush=True)
  except smtplib.SMTPRecipientsRefused as error:
    if list(error.recipients.values())[0][0] >= 500: print(error, flush=True)
  except (OSError, smtplib.SMTPException): print('unsure calm%d' % number, flush=True)
)";

  /// Sends letters and logs in from outside; prints what has worked.
  static constexpr char Outside[] = R"(import imaplib, smtplib, ssl, time
insecure = ssl._create_unverified_context()
def send(id, *recipients):
  for tries in range(60):
    with smtplib.SMTP('198.51.100.1', 25, 'client.outside.example') as server:
      server.ehlo()
      server.mail(id + '@back.example')
      spelt = str.upper if id.endswith('1') else str  # as some people write
      codes = {address: server.rcpt(spelt(address))[0] for address in recipients}
      if any(400 <= code < 500 for code in codes.values()):
        time.sleep(1)
        continue
      taken = [address for address, code in codes.items() if code < 300]
      if taken:
        code = server.data('From: %s@back.example\nTo: %s\nSubject: %s\n\nText\n' % (id, ', '.join(recipients), id))[0]
        if code != 250: raise OSError(code)
      return ['taken %s %s' % (id, address) for address in taken]
def login(address, password):
  for tries in range(5):
    try:
      with imaplib.IMAP4_SSL('198.51.100.1', ssl_context=insecure) as server:
        server.login(address, password)
        return ['login %s %s' % (address, password)]
    except imaplib.IMAP4.abort:  # Dovecot is just being reloaded
      time.sleep(1)
    except imaplib.IMAP4.error:
      return []
def sender(address, password, *domains):
  for domain in domains:
    with smtplib.SMTP('198.51.100.1', 587, 'client.outside.example') as server:
      server.starttls(context=insecure)
      server.login(address, password)
      server.mail('anyone@' + domain)
      if server.rcpt('far@far.example')[0] == 250: yield 'sender %s %s' % (address, domain)
for line in open('TASKS'):
  kind, *words = line.split()
  for answer in {'letter': send, 'login': login, 'sender': sender}[kind](*words): print(answer)
)";

  /// Prints all letters on the server, "OWNER BOX LETTER", and what their senders have got.
  static constexpr char Inside[] = R"(import email, email.utils, glob
for path in glob.glob('/var/www/*/data/email/*/*/.maildir/[cn][ue][rw]/*'):
  owner, domain, box = [path.split('/')[part] for part in (3, 6, 7)]
  letter = email.message_from_binary_file(open(path, 'rb'))
  if box == 'calm':
    print('calm', letter['Subject'])
  elif domain != 'back.example':
    print(owner, box + '@' + domain, letter['Subject'])
  else:
    sender = email.utils.parseaddr(letter['From'])[1].lower()
    news = 'comes back' if sender.startswith('mailer-daemon') else 'hears from ' + sender
    print(letter['To'].strip('<>').split('@')[0], news)
)";

  // Only the Outside script contains TASKS; the others pass through unchanged.
  static std::string Script(const std::string& text) {
    return "-c " + testkit::Quote(str::Replace(text, "TASKS", testkit::WorkDir() + "/tasks"));
  }

  // Passwords draw from the same counter, so ids may skip numbers but don't repeat within a test.
  std::string NewId() { return "n" + std::to_string(++ids_); }

  // Takes a box's own address, as Follow notes it, and not an alias. at() throws if the box isn't
  // in the model.
  Box& BoxOf(const std::string& address) {
    return domains_.at(str::CRGetWord(address, '@')).boxes.at(str::CGetWord(address, '@'));
  }

  // -- The steps.

  size_t Below(size_t bound) { return random_() % bound; }

  // The list must not be empty, or Below would divide by zero. The result refers to the element
  // itself, so callers can change it in place.
  template <class List>
  auto& Any(List& list) {
    return *std::next(list.begin(), Below(list.size()));
  }

  // One in eight lies on the other server. The others may name domains and boxes that don't exist
  // at the time.
  std::string AnyAddress() { return Below(8) ? Any(Names) + "@" + Any(Domains) : "p@far.example"; }

  /// Everything that the panel tells of mail.
  std::string Shown() const {
    // Try compares two of these texts to learn whether a killed request took effect. The forms are
    // included since the lists alone need not show a changed forward or reply. Call is used for
    // them without a look at its code, as a box of the model may just have been deleted.
    std::string text = Must("user") + Must("emaildomain") + Must("email");
    for (const auto& [host, domain] : domains_)
      for (const auto& [name, box] : domain.boxes) {
        const std::string elid = "elid=" + name + "@" + host;
        text += Call("email.edit needhash=on " + elid).text + Call("email.responder " + elid).text;
      }
    return text;
  }

  /// Kills the panel some moments later, and starts it again.
  void Kill() {
    // Waits between 0.00 and 0.49 seconds. tail returns once the old process is gone, so that the
    // next call can't still reach it.
    Sh("sleep 0." + std::to_string(Below(5)) + std::to_string(Below(10)) +
       "; pid=$(cat var/panvera.pid); kill -9 $pid; tail --pid=$pid -f /dev/null");
    Must("whoami");
  }

  /// Calls a function, and now and then kills the panel meanwhile. Whether it has done its work.
  bool Try(const std::string& request) {
    steps_ += "\n  " + request;
    if (Below(12) == 0) {
      // Nobody hears the answer of a request whose panel is killed, so a change in what the panel
      // shows decides. The request runs in the background to let the kill fall into it.
      const std::string before = Shown();
      Sh("(setsid sbin/axoctl -m panvera " + request + " >/dev/null 2>&1 &)");
      Kill();
      const bool done = Shown() != before;
      steps_ += done ? " (killed, done)" : " (killed, not done)";
      return done;
    }
    // The periodic passes over the servers' files come at any time.
    if (Below(4) == 0)
      Sh("(for pass in email email.alias; do sleep 0.0" + std::to_string(Below(10)) +
         "; sbin/axoctl -m panvera recache.$pass; done &) >/dev/null 2>&1");
    const Output output = Call(request);
    if (output.code) steps_ += " (refused: " + str::Trim(output.text) + ")";
    return output.code == 0;
  }

  /// The same for what the panel has no reason to refuse.
  bool Do(const std::string& request) {
    const bool done = Try(request);
    // Being killed before the work was done is no failure. This reads the end of steps_, so Try
    // has to add its remark last.
    EXPECT_TRUE(done || steps_.ends_with("(killed, not done)")) << steps_.substr(steps_.rfind('\n'));
    return done;
  }

  void Step() {
    // The 20 numbers set the weights: 0 and 1 add a domain, 2 to 5 add a box, 6 to 14 stand for
    // one action each, and 15 to 19 change a box.
    const size_t kind = Below(20);
    if (kind < 2 || domains_.empty()) return AddDomainStep();
    // These refer into domains_. Cases that may erase the domain return at once, without using
    // them again.
    auto& [host, domain] = Any(domains_);
    if (kind < 6) return AddBoxStep(host, domain);
    switch (kind) {
      case 6:
        return ChangeDomain(host, domain);
      case 7:
        // A domain isn't switched while its account is suspended.
        if (accounts_.at(domain.owner) &&
            Do(std::string("emaildomain.") + (domain.active ? "suspend" : "resume") + " elid=" + host))
          domain.active = !domain.active;
        return;
      case 8:
        return ChangeAccount(Any(accounts_).first);
      case 9:
        return HandOn(host);
      case 10:
        if (Below(2) && Do("emaildomain.delete elid=" + host)) domains_.erase(host);
        return;
      case 11:
        if (Below(4) == 0) return SetUpAnew();
        Do("recache.email");
        Do("recache.email.alias");
        return;
    }
    // The remaining kinds need a box; without one the step does nothing.
    if (domain.boxes.empty()) return;
    auto& [name, box] = Any(domain.boxes);
    const std::string elid = " elid=" + name + "@" + host;
    switch (kind) {
      case 12:
        if (Do("email.delete" + elid)) domain.boxes.erase(name);
        return;
      case 13:
        if (Do(std::string("email.") + (box.active ? "suspend" : "resume") + elid)) box.active = !box.active;
        return;
      case 14:
        if (Do("email.responder sok=ok arbody=away arenable=" + std::string(box.replies ? "off" : "on") + elid))
          box.replies = !box.replies;
        return;
    }
    ChangeBox(host, domain, name);
  }

  /// As an update does. In trials by hand the mail server also goes, and comes back.
  void SetUpAnew() {
    // Without MAIL_STEPS no random number is drawn here, so the same seed may go on differently
    // once MAIL_STEPS is set, even to the usual 30.
    const bool goes = std::getenv("MAIL_STEPS") && Below(2);
    steps_ += goes ? "\n  the mail server goes and comes" : "\n  set up anew";
    ASSERT_TRUE(Settled());
    if (goes) {
      Software("-" + server.software);
      Software("+" + server.software);
    } else {
      Sh("PACKAGES_ON='dovecot " + server.software + "' etc/features/panvera-pkg-" + server.software + ".sh on");
    }
    Must("email.movein");
  }

  // Changes the given domain and returns the matching fields, so that model and request agree.
  std::string SetAction(Domain& domain, const std::string& host) {
    domain.action = Any(Actions);
    domain.target = domain.action == "redir_email" ? AnyAddress() : domain.action == "redir_domain" ? Any(Domains) : "";
    // A domain doesn't redirect to itself. Only redir_domain can get here, as the other targets
    // contain an @ or are empty.
    if (domain.target == host) domain.action = "error", domain.target = "";
    return " defaction=" + domain.action + " redirval=" + domain.target;
  }

  void AddDomainStep() {
    const std::string host = Any(Domains);
    if (domains_.contains(host)) return;
    Domain domain{.owner = Any(accounts_).first};
    const std::string fields = SetAction(domain, host);
    const std::string request = "emaildomain.edit sok=ok name=" + host + " owner=" + domain.owner + fields;
    // Nobody gets a name below or above another account's domain.
    const bool is_free = std::ranges::all_of(domains_, [&](const auto& other) {
      return other.second.owner == domain.owner ||
             !(other.first.ends_with("." + host) || host.ends_with("." + other.first));
    });
    // With sub.x.example in kim's hands, a request by lee for x.example may be refused without
    // failing the test. The model follows the answer.
    if (is_free ? Do(request) : Try(request)) domains_[host] = domain;
  }

  void ChangeDomain(const std::string& host, Domain& domain) {
    // Works on a copy, so a request that wasn't carried out leaves the model as it was.
    Domain changed = domain;
    if (Do("emaildomain.edit sok=ok elid=" + host + SetAction(changed, host))) domain = changed;
  }

  /// Gives it random names and forwards, and returns the fields.
  std::string SetNames(const std::string& name, Box& box) {
    std::string fields;
    if (Below(2)) {
      box.aliases.clear();
      while (Below(3) == 0) box.aliases.insert(Any(Names));
      // A box isn't its own alias.
      box.aliases.erase(name);
      fields += " 'aliases=" + str::Join(box.aliases, " ") + "'";
    }
    if (Below(2)) {
      box.forwards.clear();
      while (Below(2)) box.forwards.insert(AnyAddress());
      fields += " 'forward=" + str::Join(box.forwards, " ") + "'";
    }
    if (Below(3) == 0) {
      box.only_forwards = !box.only_forwards;
      fields += std::string(" dontsave=") + (box.only_forwards ? "on" : "off");
    }
    // A new box has no password yet and therefore gets one in any case. Its old_password stays
    // empty, which AddLogIns skips.
    if (Below(3) == 0 || box.password.empty()) {
      box.old_password = box.password;
      box.password = "secret" + std::to_string(++ids_);
      fields += " passwd=" + box.password;
    }
    return fields;
  }

  /// Whether the panel has a reason to refuse the box, or one that depends on more than its own form.
  bool MayRefuse(const std::string& host, const Domain& domain, const std::string& name, const Box& box) const {
    // True doesn't mean that the panel must refuse; it makes SaveBox accept either answer.
    if (box.only_forwards) return true;
    StringSet names = box.aliases;
    names.insert(name);
    for (const std::string& each : names) {
      // The box would forward to itself, by its name or an alias: box a with the alias b and a
      // forward to b@ in the same domain.
      if (box.forwards.contains(each + "@" + host)) return true;
      // Another box answers to this name already, perhaps through the plus: a+b belongs to box a
      // if nobody else has it.
      if (const std::string holder = NameIn(domain, each); !holder.empty() && holder != name) return true;
    }
    return false;
  }

  // The box comes by value, with its letters. It replaces the one in the model only when the panel
  // has done the request, while MayRefuse still sees the domain as it was.
  void SaveBox(const std::string& host, Domain& domain, const std::string& name, const std::string& request, Box box) {
    const std::string line = request + SetNames(name, box);
    const bool done = MayRefuse(host, domain, name, box) ? Try(line) : Do(line);
    if (done) domain.boxes[name] = box;
  }

  void AddBoxStep(const std::string& host, Domain& domain) {
    const std::string name = Any(Names);
    // Names that already lead somewhere are passed over. So a+b can only be added while no box
    // answers to a.
    if (NameIn(domain, name).empty())
      SaveBox(host, domain, name, "email.edit sok=ok name=" + name + " domainname=" + host, {});
  }

  void ChangeBox(const std::string& host, Domain& domain, const std::string& name) {
    SaveBox(host, domain, name, "email.edit sok=ok elid=" + name + "@" + host, domain.boxes.at(name));
  }

  void ChangeAccount(const std::string& user) {
    if (Below(4) == 0) {
      if (!Do("user.delete elid=" + user)) return;
      // The domains go with the account, and their boxes and expected letters with them. What was
      // noted for other servers stays wanted.
      std::erase_if(domains_, [&](const auto& domain) { return domain.second.owner == user; });
      // The account is made again at once, so that both names in accounts_ exist for later steps.
      AddUser(user, Limits);
      accounts_[user] = true;
    } else if (Do(std::string("user.") + (accounts_[user] ? "suspend" : "resume") + " elid=" + user)) {
      accounts_[user] = !accounts_[user];
    }
  }

  /// The names below it go along.
  void HandOn(const std::string& host) {
    // The giver is copied, because the loop below changes the owners while it still compares with
    // the old one.
    const std::string giver = domains_.at(host).owner, heir = giver == "kim" ? "lee" : "kim";
    steps_ += "\n  " + host + " goes to " + heir;
    ASSERT_TRUE(Settled());
    HandOver(host, giver, heir);
    const bool is_killed = Below(3) == 0;
    if (is_killed) Kill();
    const std::string end = End();
    steps_ += is_killed ? " (killed, " + end + ")" : "";
    // A move that was interrupted may fail, and then everything must still belong to the giver.
    // One that wasn't killed has to be done.
    if (is_killed && end == "failed") return;
    ASSERT_EQ(end, "done") << Newest("error");
    for (auto& [name, domain] : domains_) {
      // The dot in front lets the domain match itself and the names below it, but not a longer
      // word: .sub.x.example ends with .x.example, while .ax.example doesn't.
      if (domain.owner == giver && ("." + name).ends_with("." + host)) domain.owner = heir;
    }
  }

  static inline const StringVector Actions = {"error", "ignore", "redir_email", "redir_domain"};

  std::mt19937 random_;
  // What has been done so far, printed on failure. Each entry begins on a new line, which Do
  // relies on to find the last one.
  std::string steps_;
  int ids_ = 0;
  // Both accounts are made in SetUpTestSuite. The keys stay the same throughout, as a deleted
  // account comes back.
  std::map<std::string, bool> accounts_ = {{"kim", true}, {"lee", true}};  // whether they are active
  std::map<std::string, Domain> domains_;
  StringSet elsewhere_;  // letters to other servers, and replies
  // Lines in returned_ have to be found, while those in the other two are accepted and otherwise
  // ignored.
  StringSet returned_, may_return_, may_be_kept_;
};

TEST_F(Steps, LetterAndLogInGoWhereTheFormsSay) {
  // atoi makes 0 of a value that is no number; with 0 steps nothing is played or compared.
  const auto number = [](const char* name, int usual) {
    const char* given = std::getenv(name);
    return given ? std::atoi(given) : usual;
  };
  Play(number("MAIL_SEED", 1), number("MAIL_STEPS", 30));
}

}  // namespace mailkit
