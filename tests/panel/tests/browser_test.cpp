/*
 * Drives the web panel through a real browser and compares what its pages show with what the
 * command line and the system's own tools report. The tests share one system and one front server,
 * which the suite starts once; what a test creates can still be there for the next, so they use
 * different names for their users. Most begin with a new browser and a login and then go from page
 * to page, each step relying on the page that the last one left open. Where time or a slow answer
 * matters, a script in the page replaces its clock, its fetch or its timers.
 */
#include <kit/browser.h>
#include <kit/panel.h>

#include <unistd.h>

// The panel as people meet it: in a browser, through the front server.
class BrowserTest : public testkit::PanelTest {
 protected:
  static void SetUpTestSuite() {
    PanelTest::SetUpTestSuite();
    // Without a system there is nowhere to start the front server.
    if (!testkit::System::Obstacle().empty()) return;
    // The server may need a moment before it listens, so it is asked up to 50 times with 0.1
    // seconds between, about five seconds in all. The exit inside the loop reports success; the
    // one behind it fails the suite. With -k curl accepts a certificate that it can't verify.
    const auto started = InPanel("sbin/webgated 127.0.0.1 1500 && for i in $(seq 50); do curl -ks " + PanelUrl +
                                 " >/dev/null && exit; sleep 0.1; done; exit 1");
    ASSERT_EQ(started.code, 0) << started.text;
  }
};

// Follows one user from a refused form through creation, editing and suspension to his deletion.
// The order is part of the test: a refused form has to be corrected where it stands, and the lists
// are used as the step before has left them.
TEST_F(BrowserTest, CreatesChangesAndDeletesAUser) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  EXPECT_EQ(browser.Text("h1"), "Start");

  browser.Press("nav a[href='?func=user']");
  browser.Press(".toolbar button.new");
  browser.Type("[name=name]", "root");  // taken
  browser.Type("[name=fullname]", "Bob\u00a0<b>Builder</b>");  // as in a mail
  browser.Type("[name=passwd]", "secret-one");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text(".field.bad"), testing::HasSubstr("\"root\" is taken"));
  EXPECT_EQ(browser.Text("h1"), "New user");
  // The name was typed with a no-break space and comes back with an ordinary one, while its markup
  // has stayed text.
  EXPECT_EQ(browser.Eval("document.querySelector('[name=fullname]').value"), "Bob <b>Builder</b>");

  EXPECT_TRUE(browser.Has("[name=passwd]:invalid"));  // it has to be typed again

  browser.Type("[name=name]", "bob");
  browser.Type("[name=passwd]", "secret-one");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Users");
  EXPECT_THAT(browser.Text("tbody"), testing::HasSubstr("Bob <b>Builder</b>"));
  EXPECT_EQ(browser.Text("tbody [translate=no]"), "bob");
  // The list could show a user who exists in the panel alone, so the system is asked for the
  // account itself.
  EXPECT_EQ(system().Run("id bob").code, 0);

  // The box begins unticked: the first pass ticks it, the second takes the tick away. Browsers
  // send nothing for an unticked box, so "off" shows that the form passes this on by other means.
  // Both values are read back through the command line, not from the page.
  for (const std::string shell : {"on", "off"}) {  // a box that isn't ticked is a value, too
    browser.Press("tbody td a");
    EXPECT_EQ(browser.Text("h1"), "User bob");
    browser.Tick("[type=checkbox][name=limit_shell]");
    browser.Press("form.sheet button.main");
    EXPECT_THAT(Call("-o xml user.edit elid=bob").text, testing::HasSubstr("<limit_shell>" + shell));
  }

  browser.Tick("tbody [value=bob]");
  browser.Press(".toolbar [value='user.suspend']");
  EXPECT_THAT(browser.Text("tbody"), testing::HasSubstr("Suspended"));
  // After a break-in his jobs are looked at before they run again.
  browser.Tick("tbody [value=bob]");
  // Goes on as bob, though he is suspended, so that his scheduler can be opened.
  browser.Press(".toolbar [value=su]");
  browser.Press("nav a[href='?func=scheduler']");
  // Back to the administrator's login, for the list of users that comes next is his.
  browser.Press("header [value=chlevel]");
  browser.Open(PanelUrl + "?func=user");
  browser.Tick("tbody [value=bob]");
  browser.Press(".toolbar [value='user.delete']");
  EXPECT_FALSE(browser.Has("tbody [value=bob]"));
  // The counterpart of the check after the creation: the account has to be gone from the system,
  // not just the row from the page.
  EXPECT_NE(system().Run("id bob").code, 0);
  EXPECT_EQ(browser.Errors(), "");

  browser.Press("header [value=logout]");
  EXPECT_TRUE(browser.Has("[name=password]"));
}

TEST_F(BrowserTest, LeadsToThePageThatWasWantedBeforeTheLogin) {
  testkit::Browser browser(system());
  // The %26 is an ampersand inside the value. It has to come through the login form still encoded;
  // decoded too early, "a&b" would split into a parameter "a" and another one "b".
  browser.Open(PanelUrl + "?func=session.filter&plid=a%26b");
  // The wrong password comes first, on purpose: the wanted address has to outlast a refused
  // attempt, too.
  for (const std::string password : {"wrong", RootPassword}) {
    browser.Type("[name=username]", "root");
    browser.Type("[name=password]", password);
    browser.Press("form.sheet button.main");
    // One selector serves both passes. After the right password the field with the message is
    // gone, and the text is empty.
    EXPECT_EQ(browser.Text(".field.bad .wrong"), password == "wrong" ? "Wrong user name or password." : "");
  }
  EXPECT_EQ(browser.Text("h1"), "Filter");
  EXPECT_EQ(browser.Eval("document.querySelector('[name=plid]').value"), "a&b");
}

// A customer's site, at which the administrator looks while he is logged in.
TEST_F(BrowserTest, NoOtherSiteFillsInItsForms) {
  // The host is the panel's and just the port differs. That makes it another origin for the
  // browser, while cookies are not kept apart by port.
  const std::string site = "https://127.0.0.1:8443/", filled = PanelUrl + "?func=user.add&name=eve&passwd=known-to-me";
  // Offers the filled address in four ways: as a link, through a redirect from /away, in a frame,
  // and as a form that posts the same fields. The address is the script's argument. Location goes
  // out with the 200 as well, where a browser doesn't follow it.
  testkit::WriteFile("site.py", R"(
import http.server, ssl, sys
page = """<a id=link href="LINK">a</a> <a id=redirect href=/away>b</a> <iframe src="LINK"></iframe>
  <form method=post action="LINK"><input name=func value=user.add><input name=name value=eve>
  <input name=passwd value=known-to-me><button id=form>c</button></form>"""
class Site(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        self.send_response(303 if self.path == '/away' else 200)
        self.send_header('Location', sys.argv[1])
        self.send_header('Content-Type', 'text/html')
        self.end_headers()
        self.wfile.write(page.replace('LINK', sys.argv[1]).encode())
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain('site.pem')
server = http.server.HTTPServer(('127.0.0.1', 8443), Site)
server.socket = context.wrap_socket(server.socket, server_side=True)
server.serve_forever()
)");
  // Run reads until the last writer of its pipe has gone, so the server's output goes to a file;
  // otherwise this call would wait as long as the server lives. The key and its certificate are
  // joined in one file, which the script loads.
  const auto started = system().Run(
      "openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=a -keyout site.key -out site.crt 2>&1 && "
      "cat site.key site.crt >site.pem && { setsid python3 site.py '" +
      filled + "' >site.log 2>&1 & }");
  ASSERT_EQ(started.code, 0) << started.text;
  // The line above returns before Python listens.
  ASSERT_TRUE(Soon("curl -ksS " + site));
  testkit::Browser browser(system());
  LogIn(browser, "root");
  // The first three are ids of elements on the site. The last stands for an address that is opened
  // directly, with no page before it.
  for (const std::string way : {"#link", "#redirect", "#form", "a mail"}) {
    SCOPED_TRACE(way);
    browser.Open(way[0] == '#' ? site : filled);
    if (way[0] == '#') {
      // The site's frame around the panel has to be refused, and the browser's message names the
      // rule that did it.
      EXPECT_THAT(browser.Errors(), testing::HasSubstr("frame-ancestors"));
      browser.Press(way);
    }
    EXPECT_EQ(browser.Text("h1"), "New user");
    if (way == "#link") {  // and he goes on clicking, as in a game over there
      // Sends a pointer event every 100 ms for the two seconds that follow. The form has to stay
      // inert as long as they go on, so that a click meant for the other page can't land on a
      // button here.
      browser.Eval("game = setInterval(() => dispatchEvent(new Event('pointerdown')), 100)");
      sleep(2);
      EXPECT_TRUE(browser.Has("main[inert]"));
      browser.Eval("clearInterval(game)");
    }
    // Once the events have stopped, the form becomes usable by itself.
    browser.Await("main:not([inert])");
    // Of the address just the function is left; %2E is its dot. The name and the password have to
    // be gone both from here and from the fields, which are joined so that one comparison covers
    // the two.
    EXPECT_EQ(browser.Eval("location.search"), "?func=user%2Eadd");
    EXPECT_EQ(browser.Eval("['name', 'passwd'].map(name => document.querySelector(`[name=${name}]`).value).join('')"),
              "");
  }
  // Nor does a page put such an address in place of its own, for from there on it would count as the panel's.
  browser.Open("https://127.0.0.1:1500/mancgi/backup2_fetch?manager=panvera%3Ffunc%3Duser.add%26name%3Deve");
  EXPECT_EQ(browser.Eval("location.search"), "");
}

TEST_F(BrowserTest, SaysThatALoginHasEnded) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=preset.edit");
  browser.Type("[name=name]", "late");
  // Ends the sessions that the panel lists, the browser's among them. grep leaves "<id>" before
  // each id, cut drops these four characters, and paste and sed join the rest, so that two ids
  // become "a, b".
  const std::string end =
      "session.delete elid=\"$(sbin/axoctl -m panvera -o xml session | grep -o '<id>[^<]*' | cut -c5- | paste -sd, | "
      "sed 's/,/, /g')\"";
  ASSERT_EQ(Call(end).code, 0);
  // The page doesn't know yet that its session is gone; it learns so from the answer to this form.
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text(".notice.bad"), testing::HasSubstr("login has ended"));
  browser.Type("[name=username]", "root");
  browser.Type("[name=password]", RootPassword);
  browser.Press("form.sheet button.main");
  // After the login the way leads on to the list of presets, not to the start page.
  EXPECT_EQ(browser.Text("h1"), "Presets");

  // What he has entered before a long break stays, and he logs in beside it.
  browser.Open(PanelUrl + "?func=preset.edit");
  browser.Type("[name=name]", "late");
  ASSERT_EQ(Call(end).code, 0);
  // Sets the page's clock 4e6 ms ahead, about 67 minutes, and then clicks. After such a break the
  // page has to show its notice instead of sending the form and losing what it holds. The empty
  // text at the end is the script's value.
  browser.Eval(
      "{ const now = Date.now() + 4e6; Date.now = () => now; document.querySelector('form.sheet .main').click(); ''; "
      "}");
  browser.Await(".ended:not([hidden])");
  // Logs in from within the page, as a second window would, so that the form stays as it is. The
  // new id of the body tells when the answer is there.
  browser.Eval("fetch('?', {method: 'POST', body: new URLSearchParams({func: 'auth', username: 'root', password: " +
               testkit::Browser::Js(RootPassword) + "})}).then(() => { document.body.id = 'again'; }), ''");
  browser.Await("#again");
  // The same form as before the break. The name in the list shows that its content was kept.
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text("tbody"), testing::HasSubstr("late"));
}

TEST_F(BrowserTest, KeepsTheLoginOfSomebodyWhoWritesOrUploads) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=preset.edit");
  // Finds a session whose idle time begins with 00:0. Both halves of the test wait first until
  // there is none, so that a later match can only come from new activity.
  const std::string active = "sbin/axoctl -m panvera -o xml session | grep '<idle>00:0'";
  ASSERT_TRUE(Soon("! " + active));
  // The clock is 3e6 ms ahead, 50 minutes, and stands still there. The typing that follows thus
  // comes after a long pause, and has to reach the panel as a sign of life.
  browser.Eval("{ const now = Date.now() + 3e6; Date.now = () => now; ''; }");
  browser.Type("[name=name]", "long");
  EXPECT_TRUE(Soon(active));

  browser.Open(PanelUrl + "?func=preset.edit");
  browser.Type("[name=name]", "long");
  ASSERT_TRUE(Soon("! " + active));
  // Imitates an upload that takes long. The form gets a file, its sending is prevented so that the
  // page stays, and questions about the progress get no answer. Timers that would repeat run once
  // and at once, so the test needn't wait for their interval. Other requests still go through the
  // real fetch, kept in "get", and it is one of these that has to reach the panel.
  browser.Eval(R"({
    const now = Date.now() + 3e6, form = document.querySelector('form.sheet'), files = new DataTransfer(), get = fetch;
    Date.now = () => now;
    fetch = (url, query) => String(query.body).includes('progress') ? new Promise(() => {}) : get(url, query);
    setInterval = again => setTimeout(again);
    files.items.add(new File(['x'], 'x'));
    form.append(Object.assign(document.createElement('input'), {type: 'file', files: files.files}));
    addEventListener('submit', event => event.preventDefault());  // the answer is far away
    form.requestSubmit();
    ''; })");
  // Nobody has typed since the session became idle, so the upload alone can have renewed it.
  EXPECT_TRUE(Soon(active));
}

TEST_F(BrowserTest, SendsOnceWhatIsPressedAgainWhileThePanelWorks) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=preset.edit");
  browser.Type("[name=name]", "slow");
  // Plays a slow panel: each question about the progress is answered with "running". At the second
  // one, when "looks" is 1, the clock jumps to 7.5 seconds ahead and the form is submitted again.
  // The listener on the window runs after those on the form and the document, so it sees whether
  // the page has already stopped a submission and counts the others. It then prevents them itself,
  // which keeps the page open.
  browser.Eval(R"({
    const get = fetch, now = Date.now, form = document.querySelector('form.sheet');
    let late = 0, looks = 0;
    window.presses = 0;
    Date.now = () => now() + late;
    fetch = async (url, query) => {
      if (!String(query.body).includes('progress')) return get(url, query);
      if (looks++ === 1) {
        late = 7500;
        form.requestSubmit();
        document.body.id = 'again';
      }
      return new Response('<doc><running/></doc>');
    };
    addEventListener('submit', event => { presses += !event.defaultPrevented; event.preventDefault(); });
    form.requestSubmit();
    late = 4000;
    ''; })");
  browser.Await("#again");
  // The first submission counts, the second has to be stopped by the page. A count of 2 would mean
  // that the panel does the work twice.
  EXPECT_EQ(browser.Eval("String(presses)"), "1");
}

// A choice in one field changes what others offer.
TEST_F(BrowserTest, ComputesFieldsAnew) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=srvparam");
  browser.Type("[name=region]", "Europe");
  // The places of a region arrive with the panel's answer. Before that there is no Berlin to
  // choose.
  browser.Await("option[value=Berlin]");
  browser.Type("[name=location]", "Berlin");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1 + .notice"), "Saved.");
  // Read from the system, since the notice alone would not prove that the time zone has changed.
  EXPECT_THAT(system().Run("readlink /etc/localtime").text, testing::HasSubstr("Europe/Berlin"));
}

// Nobody waits until a preset has filled in its limits.
TEST_F(BrowserTest, SendsWhatFollowsFromTheLastChoice) {
  // The two presets differ in one limit, so the value that a user ends up with tells whose limits
  // were sent.
  Must("preset.edit sok=ok name=open limit_shell=on");
  Must("preset.edit sok=ok name=shut limit_shell=off");
  testkit::Browser browser(system());
  LogIn(browser, "root");
  // Creates a user and returns what the panel has stored for him. The button is pressed right
  // after the script, without waiting for the preset's limits; "meanwhile" is what happens in
  // between.
  const auto add = [&](const std::string& name, const std::string& preset, const std::string& meanwhile) {
    browser.Open(PanelUrl + "?func=user.edit");
    browser.Type("[name=name]", name);
    browser.Type("[name=passwd]", "secret-two");
    browser.Eval("{ const preset = document.querySelector('[name=preset]'); preset.value = '" + preset + "'; " +
                 meanwhile + "; ''; }");
    browser.Press("form.sheet button.main");
    EXPECT_EQ(browser.Text("h1"), "Users");
    return Must("user.edit elid=" + name);
  };
  // Setting a value from a script fires no event, so the change has to be announced by hand.
  const std::string choose = "preset.dispatchEvent(new Event('change', {bubbles: true}))";
  // The first user gets the "on" of his preset. For the second the preset says "off", but the
  // click has ticked the box. The third chooses "open" and never receives an answer, so the box
  // stays off and the form is sent all the same.
  EXPECT_THAT(add("uma", "open", choose), testing::HasSubstr("limit_shell: on"));
  // What somebody ticks before the answer stays.
  EXPECT_THAT(add("una", "shut", choose + "; document.querySelector('[type=checkbox][name=limit_shell]').click()"),
              testing::HasSubstr("limit_shell: on"));
  // A panel that doesn't answer holds no form back.
  EXPECT_THAT(add("ute", "open", "fetch = () => new Promise(() => {}); " + choose),
              testing::HasSubstr("limit_shell: off"));
  EXPECT_EQ(browser.Errors(), "");
}

TEST_F(BrowserTest, ChecksFieldsThatAreSeen) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=problems.settings");
  browser.Type("[name=keep_solved]", "0");
  // The message appears without the form being sent, as nothing has been pressed yet.
  browser.Await(".wrong");
  EXPECT_THAT(browser.Text(".wrong"), testing::HasSubstr("from 1 to 3650"));
  browser.Type("[name=keep_solved]", "77");

  // No mail is wanted, so that its address may stay empty.
  EXPECT_EQ(browser.Eval("document.querySelector('[name=address_to]').value"), "");
  // If the empty address were checked although nobody sees its field, this press would be held
  // back and 77 would not reach the configuration.
  browser.Press("form.sheet button.main");
  EXPECT_THAT(InPanel("cat etc/panvera.conf").text, testing::HasSubstr("77"));
  EXPECT_EQ(browser.Errors(), "");
}

// Found by walking the menus: no page fails, none shows a name where words belong, and what people typed is text.
TEST_F(BrowserTest, OpensAllThatTheMenusOffer) {
  // The outer quotes are for the shell, the blank at the end parts it from the next parameter.
  // Inside, "> would close an attribute and its tag on a page that doesn't escape it, and the
  // browser would then find an x-mark element.
  const std::string mark = R"('"><x-mark>' )";
  for (const std::string name : {"ann", "rex"})
    ASSERT_EQ(Call("user.edit sok=ok passwd=secret-two fullname=" + mark + "name=" + name).code, 0);
  ASSERT_EQ(Call("preset.edit sok=ok name=" + mark).code, 0);
  ASSERT_EQ(
      Call("scheduler.edit sok=ok schedule_type=type_basic run_every=every_day command=" + mark + "description=" + mark)
          .code,
      0);
  ASSERT_EQ(Call("problems.register name=Disk id=" + mark + "info=" + mark).code, 0);
  // A reseller; the panel keeps users in memory.
  ASSERT_EQ(InPanel("sqlite3 etc/panvera.db \"UPDATE users SET level = 24 WHERE name = 'rex'\"").code, 0);
  Restart();
  // An administrator, a reseller and a plain user: the menus differ with the level, and so do the
  // pages behind them.
  for (const std::string user : {"root", "rex", "ann"}) {
    testkit::Browser browser(system());
    LogIn(browser, user);
    // Each address is followed by a blank, the last one too, so that the loop below can cut at the
    // next blank without a special case.
    std::string links = browser.Eval("[...document.querySelectorAll('nav a')].map(a => a.href).join(' ') + ' '");
    EXPECT_GT(links.size(), 10u) << user;
    // The list is a queue: the first address is taken off, and pages found on the way are
    // appended. It comes to an end because just addresses without "elid=" add more, and those that
    // they add contain it.
    while (!links.empty()) {
      const std::string link = links.substr(0, links.find(' '));
      links.erase(0, link.size() + 1);
      // Menu links are complete addresses. Those built from buttons begin with the path and get
      // the part of PanelUrl before its last slash.
      browser.Open(link[0] == '/' ? PanelUrl.substr(0, PanelUrl.rfind('/')) + link : link);
      SCOPED_TRACE(user + " " + link);
      EXPECT_TRUE(browser.Has("main h1"));
      // An element of this name can exist only where typed text was taken for markup.
      EXPECT_FALSE(browser.Has("x-mark"));
      EXPECT_THAT(browser.Text(".notice.bad"), testing::AnyOf("", testing::StartsWith("No backups are made yet.")));
      // Finds labels that are still internal names, such as "limit_shell", or a lone "*". Links
      // inside tables are left out, since they show data in which such words may occur.
      EXPECT_EQ(browser.Eval("[...document.querySelectorAll('h1,h2,legend,label,th,button,a:not(td a),option')]"
                             ".map(e => e.textContent.trim())"
                             ".filter(t => /^([a-z]+(_[a-z0-9]+)+|\\*)$/.test(t)).join(' ')"),
                "");
      // Words of a person begin with a capital.
      EXPECT_EQ(browser.Eval("[...document.querySelectorAll('h1,h2,legend,label,th,dt,button')]"
                             ".map(e => e.textContent.trim()).filter(t => /^[a-z]/.test(t)).join(' ')"),
                "");
      EXPECT_EQ(browser.Errors(), "");
      // And what its buttons open, for the first row that fits but one's own: nobody changes his own rights.
      if (link.find("elid=") == std::string::npos)
        links += browser.Eval(
            "[...document.querySelectorAll('.toolbar button:not(.group)')].map(button => {"
            "  const hides = (button.dataset.hide || '').split(';').filter(Boolean);"
            "  const row = [...document.querySelectorAll('tbody [name=elid]:not([value=" +
            user +
            "])')].find(tick => !hides.some(rule => `;${tick.closest('tr').dataset.props}`.includes(`;${rule};`)));"
            "  if (!button.dataset.always && !row) return '';"
            "  return location.pathname + '?func=' + button.value + '&elid=' +"
            "         (button.dataset.always ? '' : encodeURIComponent(row.value)) + ' ';"
            "}).join('')");
    }
  }
}

TEST_F(BrowserTest, TakesAPageAwayFromAnAdministrator) {
  ASSERT_EQ(Call("admin.edit sok=ok name=amy passwd=secret-two").code, 0);
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Press("nav a[href='?func=admin']");
  browser.Tick("tbody [value=amy]");
  browser.Press(".toolbar [value=userrights]");
  EXPECT_EQ(browser.Text(".subject"), "amy");
  // The row is a function of the panel, not a user: what is suspended here is amy's right to open
  // that page.
  browser.Tick("tbody [value=user]");
  browser.Press(".toolbar [value='userrights.suspend']");
  EXPECT_EQ(browser.Text(".subject"), "amy");  // the same page again
  EXPECT_THAT(browser.Text("tbody"), testing::HasSubstr("Denied"));
  browser.Press(".toolbar .back");
  EXPECT_EQ(browser.Text("h1"), "Administrators");
  EXPECT_EQ(browser.Errors(), "");

  // The effect shows in her own login. The menu has lost the one page and kept another, so it
  // isn't simply empty.
  LogIn(browser, "amy");
  EXPECT_TRUE(browser.Has("nav a[href='?func=session']"));
  EXPECT_FALSE(browser.Has("nav a[href='?func=user']"));
}

TEST_F(BrowserTest, GoesThroughAWizardAndBack) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=user.add");
  browser.Type("[name=name]", "wim");
  browser.Type("[name=fullname]", "Wim <i>W</i>");
  browser.Type("[name=passwd]", "secret-two");
  // Nothing is created yet: this leads to the last step, from which the test goes back once.
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text(".steps [aria-current]"), "Finish");
  EXPECT_TRUE(browser.Has(".actions button:first-of-type.main"));  // Enter presses the first
  browser.Press("[name=sback]");
  EXPECT_EQ(browser.Text("h1"), "New user");
  EXPECT_EQ(browser.Eval("document.querySelector('[name=fullname]').value"), "Wim <i>W</i>");
  // The first press leads to the last step again, the second finishes.
  browser.Press("form.sheet button.main");
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Users");
  EXPECT_EQ(system().Run("id wim").code, 0);
  EXPECT_EQ(Call("auth username=wim password=secret-two").code, 0);  // the way back has lost nothing
  EXPECT_EQ(browser.Errors(), "");
}

TEST_F(BrowserTest, NarrowsAListAndChangesManyRowsAtOnce) {
  for (const std::string name : {"fay", "flo", "gus"})
    ASSERT_EQ(Call("user.edit sok=ok passwd=secret-two name=" + name).code, 0);
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=user");
  browser.Tick(".toolbar button.filter");
  // The filter opens as a dialog in the same page, so it has to be awaited before its field is
  // filled.
  browser.Await("dialog [name=name]");
  browser.Type("[name=name]", "f");
  browser.Press("form.sheet button.main");
  EXPECT_TRUE(browser.Has("tbody [value=fay]") && browser.Has("tbody [value=flo]"));
  EXPECT_FALSE(browser.Has("tbody [value=gus]"));
  // Ticks the rows of the narrowed list. The rows that the filter hides must not be touched by
  // what follows.
  browser.Tick(".all");
  browser.Press(".toolbar [value='user.suspend']");
  // Takes the filter away, so that a hidden row that was suspended by mistake would show up in the
  // check below.
  browser.Press(".narrowed button");
  EXPECT_EQ(browser.Eval("[...document.querySelectorAll('tbody tr')].filter(row => row.querySelector('.active-off'))"
                         ".map(row => row.querySelector('[name=elid]').value).join(' ')"),
            "fay flo");
  EXPECT_EQ(browser.Errors(), "");
}

TEST_F(BrowserTest, FindsAUserByHisNameAndKeepsRowsUnderThePointer) {
  for (const char* name : {"seek1", "seek2", "other"}) AddUser(name);
  testkit::Browser browser(system());
  LogIn(browser, "root");
  EXPECT_TRUE(browser.Has("header .search [name=elid]"));
  // "seek" is just the beginning of two names, so the search has to find parts, too.
  browser.Open(PanelUrl + "?func=globalindex&elid=seek");
  EXPECT_EQ(browser.Text("main .found"), "Users, name: seek");
  // Leads to the list of users, narrowed to what was found.
  browser.Press("main .found button");
  EXPECT_THAT(browser.Text("tbody"),
              testing::AllOf(testing::HasSubstr("seek2"), testing::Not(testing::HasSubstr("other"))));

  // The distance of the table from the upper edge of the window. If ticking a row moved it, the
  // next click would hit another row.
  const auto top = [&] { return browser.Eval("String(document.querySelector('tbody').getBoundingClientRect().top)"); };
  const std::string before = top();
  browser.Tick("tbody [value=seek1]");
  EXPECT_TRUE(browser.Has("tr.picked"));
  EXPECT_EQ(top(), before);
  // The search is there for root and missing for a plain user.
  LogIn(browser, "other");
  EXPECT_FALSE(browser.Has(".search"));
}

TEST_F(BrowserTest, LeadsToANewProblem) {
  ASSERT_EQ(Call("problems").code, 0);  // there are no older notices
  // The ampersand is there to show that the id is escaped exactly once: the tooltip and the
  // heading both have to read "&", not "&amp;".
  ASSERT_EQ(Call("problems.register name=disk.fails id='sda & sdb'").code, 0);
  testkit::Browser browser(system());
  LogIn(browser, "root");
  // The count may appear after the page itself, so the test waits for it.
  browser.Await("header .count");
  EXPECT_EQ(browser.Eval("document.querySelector('header .count').title"), "disk.fails sda & sdb");
  browser.Press("header .count");
  EXPECT_EQ(browser.Text("h1"), "disk.fails sda & sdb");
  EXPECT_EQ(browser.Errors(), "");
}

TEST_F(BrowserTest, ReturnsToTheListWhoseOperationWasRefused) {
  for (const std::string name : {"ida", "ivo"})
    ASSERT_EQ(Call("user.edit sok=ok passwd=secret-two name=" + name).code, 0);
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=user");
  browser.Tick("tbody [value=ida]");
  ASSERT_EQ(Call("user.delete elid=ida").code, 0);  // somebody was faster
  // The open page still has the ticked row, so the panel is asked to suspend somebody who no
  // longer exists. It has to give its reason above the list, with the other users still in it.
  browser.Press(".toolbar [value='user.suspend']");
  EXPECT_THAT(browser.Text(".notice.bad"), testing::HasSubstr("no user \"ida\""));
  EXPECT_TRUE(browser.Has("tbody [value=ivo]"));
}

// As a phone does: the camera reads the picture, and the app shows codes.
TEST_F(BrowserTest, TakesTheSecondFactorFromAPicture) {
  ASSERT_EQ(Call("user.edit sok=ok name=pia passwd=secret-two").code, 0);
  testkit::Browser browser(system());
  LogIn(browser, "pia");
  browser.Press("nav a[href='?func=totp']");
  // Photographs the page at a given width and lets zbarimg read the code, which proves that the
  // picture can be scanned. Returns the address in it without the line end. The %40 is an "@"
  // behind the user's name.
  const auto scan = [&browser](int width) {
    browser.Picture("page.png", width, 800);
    std::string code = testkit::Shell("zbarimg -q --raw page.png 2>/dev/null").text;
    EXPECT_THAT(code, testing::StartsWith("otpauth://totp/Panvera:pia%40")) << width;
    return code.substr(0, code.find('\n'));
  };
  const std::string address = scan(1280);
  // At the width of a phone the picture has to stay readable and hold the same secret.
  EXPECT_EQ(scan(360), address);
  // Skips the seven characters of "secret=" and takes the rest, so this relies on the secret being
  // the last part of the address.
  const std::string secret = address.substr(address.find("secret=") + 7);
  // Plays the app: computes the six digits for a moment that oathtool understands, from the secret
  // in base32.
  const auto show = [&secret](const std::string& when) {
    return testkit::Shell("oathtool --totp -b --now='" + when + "' " + secret).text.substr(0, 6);
  };

  browser.Type("[name=code]", "000000");
  browser.Press("form.sheet button.main");
  EXPECT_THAT(browser.Text(".field.bad"), testing::HasSubstr("wrong"));
  EXPECT_EQ(scan(1280), address);  // the device has it already
  browser.Type("[name=code]", show("now"));
  browser.Press("form.sheet button.main");
  EXPECT_FALSE(browser.Has(".field.bad"));

  browser.Press("header [value=logout]");
  // The password alone must not open the panel, so there is no menu yet after it.
  const auto log_in = [&browser] {
    browser.Type("[name=username]", "pia");
    browser.Type("[name=password]", "secret-two");
    browser.Press("form.sheet button.main");
    EXPECT_FALSE(browser.Has("nav"));
  };
  log_in();
  browser.Press("[value=logout]");  // somebody else wants to log in
  log_in();
  // A step lasts 30 seconds, so this is the code after the one that confirmed the device. The
  // panel has to accept it a little early.
  browser.Type("[name=code]", show("now + 30 seconds"));
  browser.Press("form.sheet button.main");
  EXPECT_EQ(browser.Text("h1"), "Start");
  browser.Open(PanelUrl + "?func=totp");
  // With the factor in force the page no longer reveals the secret, and it wants a code before it
  // changes anything.
  EXPECT_FALSE(browser.Has("svg.code"));
  EXPECT_TRUE(browser.Has("[name=code]"));

  // An administrator helps who has lost his phone.
  LogIn(browser, "root");
  browser.Open(PanelUrl + "?func=user");
  browser.Tick("tbody [value=pia]");
  browser.Press(".toolbar [value=su]");
  browser.Press("nav a[href='?func=totp']");
  // For an administrator who acts as the user no code is asked, as the phone that would show it is
  // lost.
  EXPECT_FALSE(browser.Has("[name=code]"));
  browser.Press("form.sheet button.main");
  browser.Open(PanelUrl + "?func=totp");
  // The picture is offered again, so the factor is off.
  EXPECT_TRUE(browser.Has("svg.code"));
  // Change, new value and "root#pia" have to stand in one line, which [^\n]+ ensures: the history
  // names who acted and as whom.
  EXPECT_THAT(Must("user.history elid=pia"), testing::ContainsRegex("Second factor: changed[^\n]+off[^\n]+root#pia"));
  EXPECT_EQ(browser.Errors(), "");
}

TEST_F(BrowserTest, RemovesAPlugin) {
  // Builds two packages that consist of a control file alone and installs them. With set -e the
  // first failure ends the script and shows up in its code.
  const auto installed = system().Run(R"(set -e
    for name in one two; do
      mkdir -p /tmp/$name/DEBIAN
      printf '%s\n' "Package: panvera-plugin-$name" 'Version: 1.2' 'Architecture: all' 'Maintainer: a <a@b>' 'Description: x' \
        >/tmp/$name/DEBIAN/control
      dpkg-deb -b /tmp/$name && dpkg -i /tmp/$name.deb
    done)");
  ASSERT_EQ(installed.code, 0) << installed.text;
  testkit::Browser browser(system());
  LogIn(browser, "root");
  browser.Press("nav a[href='?func=plugin']");
  EXPECT_EQ(browser.Text("tbody td"), "panvera-plugin-one");
  browser.Press("tbody tr:nth-child(2) button");
  EXPECT_THAT(browser.Text(".notice.good"), testing::HasSubstr("panvera-plugin-two"));
  // The notice can come before the package has gone, so the page is loaded anew up to 200 times,
  // 0.1 seconds apart: 20 seconds and the loading.
  for (int i = 0; i < 200 && browser.Text("tbody").find("two") != std::string::npos; ++i) {
    usleep(100000);
    browser.Open(PanelUrl + "?func=plugin");
  }
  // The last row is now the one that was the first, so nothing else was removed.
  EXPECT_EQ(browser.Text("tbody tr:last-child td"), "panvera-plugin-one");
  EXPECT_EQ(browser.Errors(), "");
  // The button's request with the name of a package that is no plugin has to be refused, or the
  // page could remove parts of the system.
  EXPECT_EQ(Call("plugin sok=ok clicked_button=delete name=dpkg").code, 1);
}

// Whatever people type is text wherever it appears: in the form that refuses it, in lists, titles, notices and
// histories.
TEST_F(BrowserTest, ShowsMarkupAsText) {
  testkit::Browser browser(system());
  LogIn(browser, "root");
  // Writes markup and the field's own name into the text fields that can be changed. Fields are no
  // longer required afterwards, since the browser would otherwise hold the form back and the panel
  // would not get to refuse it.
  const std::string fill =
      "for (const field of document.querySelectorAll('form.sheet input[type=text], form.sheet textarea'))"
      "  if (!field.readOnly) field.value = '\"><x-mark>' + field.name;"
      "for (const field of document.querySelectorAll('[maxlength], [required]')) field.required = false; ''";
  const std::string links = "[...document.querySelectorAll('nav a')].map(a => a.href).join(' ') + ' '";
  int shown = 0;
  // The first round fills in and sends the forms. The second just opens the pages again, to see
  // what the first has left in lists and titles.
  for (const bool filled : {false, true}) {
    // The addresses are read anew for each round; each ends with a blank, and the erasing takes
    // both away.
    for (std::string rest = browser.Eval(links); !rest.empty(); rest.erase(0, rest.find(' ') + 1)) {
      const std::string link = rest.substr(0, rest.find(' '));
      SCOPED_TRACE(link);
      browser.Open(link);
      // Where a list offers a form for a new entry, that is the one to fill in.
      if (!filled && browser.Has(".toolbar button.new")) browser.Press(".toolbar button.new");
      if (!filled && browser.Has("form.sheet button.main")) {
        browser.Eval(fill);
        browser.Press("form.sheet button.main");
        EXPECT_FALSE(browser.Has(".notice.bad"));  // what was refused is said at its field
      }
      EXPECT_FALSE(browser.Has("x-mark"));
      // Counts the pages whose source contains the mark. As no such element exists there, it is
      // present as escaped text or as a value.
      shown += browser.Eval("document.documentElement.outerHTML").find("x-mark") != std::string::npos;
      EXPECT_EQ(browser.Errors(), "");
    }
  }
  // Without this the test would also pass if the marks had been dropped everywhere and no page had
  // shown one.
  EXPECT_GT(shown, 5);
}
