/*
 * Walks through the panel's pages by talking to the core directly, in the place of both browser
 * and web server. The constructor gets a session; WalkMenu() and WalkFrom() open addresses, and
 * from there Judge(), Visit(), PressInList() and VisitForm() call each other as buttons lead from
 * lists to forms and further lists. Deleting and suspending buttons are put aside in last_ on the
 * way and pressed by Finish(). What was visited is kept in seen_, which lets the recursion end.
 * The caller fills untouched and ways before walking and reads troubles afterwards.
 */
#pragma once
#include <libaxo/axoclient.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axoxml.h>
#include <libxml/HTMLparser.h>

#include <algorithm>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace trials {

/// Somebody who presses all buttons of the panel's pages, and looks where each of them leads. He needs no browser: it
/// is quick enough for thousands of presses.
///
/// A list's button is pressed with a ticked row, or with all where it takes several. A form is left with its "Cancel",
/// and with its "OK". After each of them there is no error page and no empty one, and he is back at the list.
class Person {
 public:
  /// After PanelTest::ReachCore().
  explicit Person(const std::string& user) {
    // The key is made known for the user over one connection and exchanged for a session over
    // another, so no password is needed. The second request names the same client address that
    // Ask() sends later as REMOTE_ADDR; keep the two in step.
    const std::string key = str::hex::Encode(str::Random(10));
    axo_client::Connect("panvera", true)->Ask("func=session.newkey&username=" + user + "&key=" + key, "127.0.0.1");
    const std::string answer = axo_client::Connect("panvera", false)->Ask("func=auth&out=xml&key=" + key, "192.0.2.2");
    // What stands before the root element is cut off, for the XML parser begins at "<doc".
    const auto auth = axo_xml::XmlString(answer.substr(answer.find("<doc"))).GetNode("/doc/auth");
    if (!auth) throw std::runtime_error(answer);
    session_ = auth.GetProp("id");
  }

  /// Buttons that are left alone, by their functions.
  StringSet untouched;
  /// Functions that lead on to another page, with that page. A form may show itself again, with what it has found.
  StringMap ways;
  /// What went wrong, in the order in which he has met it.
  StringVector troubles;
  // Counts calls of Ask(), and so reopened lists too. Redirects add nothing: a press that is led
  // on three times counts once.
  int presses = 0;

  /// Goes through all that the menu leads to.
  void WalkMenu() {
    const Page start = Open("func=desktop", "");
    // Page::address and the requests do without the question mark of a link, hence substr(1).
    for (const auto& entry : start.html.GetNodes("//nav//a[starts-with(@href, '?func=')]"))
      Enter(entry.GetProp("href").substr(1));
    // Only after the last menu entry, so that no list has lost its rows before the other entries
    // were walked.
    Finish();
  }

  /// Goes through one page, and all that its buttons lead to.
  void WalkFrom(const std::string& address) {
    Enter(address);
    Finish();
  }

 private:
  struct Page {
    // Empty when a POST has been answered with a page at once. After a redirect it is the query of
    // the redirect's target, whatever was sent first.
    std::string address;    // without the question mark
    std::string elsewhere;  // it has led out of the panel
    axo_xml::Xml html;

    bool IsList() const { return bool(html.GetNode("//form[@class='list']")); }
    bool IsForm() const { return bool(html.GetNode("//main//form[@class='sheet']")); }
    std::string Text(const std::string& place) const {
      const auto node = html.GetNode(place);
      return node ? str::Trim(node.Str()) : "";
    }
  };
  using Fields = std::vector<std::pair<std::string, std::string>>;

  // Reduces an address to what tells one page from another, so that two can be compared whatever
  // the order of their parameters. "func=email&sok=ok&plid=&elid=a%40b" becomes func "email" and
  // elid "a@b": other names and empty values are dropped.
  static StringMap Parts(std::string address) {
    StringMap parts;
    while (!address.empty()) {
      std::string value = str::GetWord(address, '&');
      const std::string name = str::GetWord(value, '=');
      if (!value.empty() && (name == "func" || name == "elid" || name == "plid")) parts[name] = str::url::Decode(value);
    }
    return parts;
  }

  // HTML's "checked", "selected" and "disabled" count by being there, even without a value, so the
  // names are searched and no value is tested.
  static bool Has(const axo_xml::XmlNode& node, const std::string& property) {
    StringList names;
    node.AllProps(names);
    return std::ranges::find(names, property) != names.end();
  }

  // Keeps the order and repeated names, for two ticked rows are two fields "elid".
  static std::string Query(const Fields& fields) {
    std::string query;
    for (const auto& [name, value] : fields)
      query += (query.empty() ? "" : "&") + str::url::Encode(name) + "=" + str::url::Encode(value);
    return query;
  }

  /// As the panel's forms are sent: of two values with one name, the later one counts then.
  static std::string Multipart(const Fields& fields) {
    // The boundary is a fixed X, which Ask() both recognises at the start of the body and declares
    // in CONTENT_TYPE; change them together. No value may hold a line that begins with "--X".
    std::string body;
    for (const auto& [name, value] : fields)
      body += "--X\r\nContent-Disposition: form-data; name=\"" + name + "\"\r\n\r\n" + value + "\r\n";
    return body + "--X--\r\n";
  }

  // Turns HTML into well-formed XML that XPath can search: libxml2's HTML parser mends unclosed
  // tags, its tree is written out as XML, and that is read again. Text without "<html" gives an
  // empty document, in which all searches find nothing.
  static axo_xml::Xml Parse(const std::string& text) {
    const auto begin = text.find("<html");
    if (begin == std::string::npos) return axo_xml::XmlString("<html/>");
    const std::unique_ptr<xmlDoc, void (*)(xmlDocPtr)> page(
        htmlReadMemory(text.data() + begin, int(text.size() - begin), nullptr, "UTF-8",
                       HTML_PARSE_RECOVER | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING | HTML_PARSE_NODEFDTD),
        xmlFreeDoc);
    xmlChar* data = nullptr;
    int size = 0;
    xmlDocDumpMemory(page.get(), &data, &size);
    const std::string xml(reinterpret_cast<const char*>(data), size_t(size));
    // The dump's buffer belongs to the caller, and may go once the string holds a copy.
    xmlFree(data);
    // Skips the XML declaration and a doctype that the dump may have put in front.
    return axo_xml::XmlString(xml.substr(xml.find("<html")));
  }

  void Enter(const std::string& address) {
    // With no list named as the origin, ExpectBack() has no address to compare with and leaves it
    // at Judge().
    const Page page = Open(address, "");
    if (Judge(page, address)) Visit(page, "");
  }

  /// What takes rows away, or out of use, comes last, from the innermost lists on.
  void Finish() {
    for (; !last_.empty(); last_.pop_back()) {
      const auto& [address, button] = last_.back();
      // The list is opened anew for each button, because an earlier press may have taken its rows.
      // PressInList() does nothing when no row fits, unless the button needs none.
      const Page list = Open(address, "");
      if (Judge(list, address)) PressInList(list, address, button);
    }
  }

  Page Open(const std::string& query, const std::string& from) { return Ask("GET", query, from); }

  // Sends one request as a web server would hand it to a CGI program, and follows redirects within
  // the panel. For a POST the query is the body. Both strings are copies, since a redirect
  // rewrites them.
  Page Ask(std::string method, std::string query, const std::string& from) {
    ++presses;
    for (int turns = 0; turns < 10; ++turns) {
      const auto core = axo_client::Connect("panvera", false);
      for (const std::string& entry :
           {"REQUEST_METHOD=" + method, std::string("REMOTE_ADDR=192.0.2.2"), std::string("SERVER_ADDR=192.0.2.1"),
            std::string("SCRIPT_NAME=/panvera"), std::string("HTTP_HOST=192.0.2.1:1500"), std::string("HTTPS=on"),
            std::string("HTTP_ACCEPT=text/html"), std::string("HTTP_SEC_FETCH_SITE=same-origin"),
            "HTTP_COOKIE=panverases5=" + session_, "HTTP_REFERER=https://192.0.2.1:1500/panvera?" + from})
        core->SendEnv(entry);
      if (method == "POST") {
        // The body itself tells its kind: Multipart() begins with the boundary, Query() with a
        // field's name.
        const bool form = query.starts_with("--X");
        core->SendEnv(form ? "CONTENT_TYPE=multipart/form-data; boundary=X"
                           : "CONTENT_TYPE=application/x-www-form-urlencoded");
        core->SendEnv("CONTENT_LENGTH=" + std::to_string(query.size()));
        core->SendRequest(query.data(), query.size());
      } else {
        core->SendEnv("QUERY_STRING=" + query);
      }
      // Variables and body have to be sent before this, which closes the request.
      core->RequestComplete();
      const std::string answer = core->GetAnswer();
      // Thrown and not noted as a trouble: without a core the rest of the walk would say nothing.
      if (answer.empty()) throw std::runtime_error("the core has ended at " + query);
      // Only the headers are searched, up to the first blank line, so that a "Location:" in a
      // page's text isn't taken for a redirect.
      const std::string head = answer.substr(0, answer.find("\n\n")), mark = "\nLocation: ";
      const auto location = head.find(mark);
      if (location == std::string::npos) {
        Page page{method == "GET" ? query : "", "", Parse(answer)};
        if (answer.find("<html") == std::string::npos) page.elsewhere = "a file";
        return page;
      }
      std::string target = head.substr(location + mark.size());
      target = target.substr(0, target.find('\n'));
      if (!target.starts_with("/panvera?")) return {"", target, Parse("")};
      // As browsers do after a sent form: the target is fetched with GET, without the body.
      method = "GET";
      query = target.substr(target.find('?') + 1);
    }
    // Ten redirects give a made-up page that Judge() reports. It has no menu, so the trouble is
    // "not in the panel" at first, and the notice of class "bad" then replaces that with "an error
    // page: it leads in a circle".
    return {query, "",
            axo_xml::XmlString("<html><main><div class='notice bad'>it leads in a circle</div></main></html>")};
  }

  /// Whether there is a page worth to be seen.
  bool Judge(const Page& page, const std::string& how) {
    // Leaving the panel, or a download, is no trouble, but there is nothing to go on with: false,
    // without an entry.
    if (!page.elsewhere.empty()) return false;
    std::string trouble;
    if (!page.IsForm() && !page.IsList() && page.html.GetNode("//main//dl[@class='sheet'][not(*)]"))
      trouble = "an empty page";
    // The checks overwrite each other, so a page adds one trouble at most, and the last that
    // applies is the one told.
    if (!page.html.GetNode("//nav")) trouble = "not in the panel: " + page.Text("//body").substr(0, 200);
    // Lists and forms may show a "bad" notice among their contents; only a page that is neither
    // counts as an error page.
    if (!page.IsForm() && !page.IsList() && page.html.GetNode("//main//div[contains(@class, 'bad')]"))
      trouble = "an error page: " + page.Text("//main//div[contains(@class, 'bad')]");
    if (const std::string title = page.Text("//main//h1"); title.find("__") != std::string::npos)
      trouble = "a title with a gap: " + title;
    if (!trouble.empty()) troubles.push_back(how + " -> " + page.address + ": " + trouble);
    return trouble.empty();
  }

  void ExpectBack(const Page& page, const std::string& list, const std::string& func, const std::string& how) {
    // Judge() comes first, so a broken page is noted even where no list is known. The "su"
    // functions aren't expected to lead back.
    if (!Judge(page, how) || list.empty() || func == "su" || func.ends_with(".su")) return;
    const std::string target = Parts(page.address)["func"];
    // A function may also show its own page again, or the one that ways names for it. A cancel
    // passes an empty func, so for it only the list itself will do.
    if (!target.empty() && (target == func || (ways.contains(func) && ways.at(func) == target))) return;
    if (page.address.empty())
      troubles.push_back(how + ": stays on a page: " + page.Text("//main").substr(0, 300));
    else if (Parts(page.address) != Parts(list))
      troubles.push_back(how + ": leads to " + page.address + ", not back to " + list);
  }

  void Visit(const Page& page, const std::string& from) {
    if (page.IsList()) return VisitList(page);
    if (page.IsForm()) VisitForm(page, from);
  }

  // -- Lists

  static bool Fits(const axo_xml::XmlNode& button, const axo_xml::XmlNode& row) {
    // Entries are searched with a semicolon on both sides: in "on=1;kind=ab;" the rule "kind=ab"
    // is found and "kind=a" is not. The first semicolon is added here, the last has to be in
    // data-props.
    const std::string props = ";" + row.GetProp("data-props");
    const auto has = [&](const std::string& rule) { return props.find(";" + rule + ";") != std::string::npos; };
    // One matching entry of data-hide is enough to rule the row out, whatever data-show says. An
    // empty data-show fits each row that is left.
    for (const auto& rule : str::Split<StringVector>(button.GetProp("data-hide"), ";"))
      if (!rule.empty() && has(rule)) return false;
    const std::string show = button.GetProp("data-show");
    return show.empty() || has(show);
  }

  void VisitList(const Page& list) {
    const std::string name = Parts(list.address)["func"];
    // Lists are known by their function alone: the same list below another object isn't walked
    // again. This ends the recursion where lists lead to each other.
    if (!seen_.insert(name).second) return;
    std::vector<axo_xml::XmlNode> buttons;
    for (const auto& button : list.html.GetNodes("//form[@class='list']/div[@class='toolbar']//button"))
      buttons.push_back(button);
    for (const auto& button : buttons) {
      const std::string func = button.GetProp("value");
      if (untouched.contains(func)) continue;
      const std::string kind = button.GetProp("class");
      // Put aside for Finish(), since the buttons after it and the lists below still need these
      // rows.
      if (kind.ends_with("do-delete") || kind.ends_with("do-suspend"))
        last_.emplace_back(list.address, button);
      else
        PressInList(Open(list.address, ""), list.address, button);
    }
    // The spaces around the classes make "back" match as a whole word, and not within a longer
    // class name.
    if (const auto back = list.html.GetNode("//a[contains(concat(' ', @class, ' '), ' back ')]"))
      Judge(Open(back.GetProp("href").substr(1), list.address), "Back of " + list.address);
  }

  // Sends what the list's form would: its hidden fields, the ticked rows and the function. A
  // "group" button is a POST that should lead back to the list; others open a page by GET, which
  // is then visited or, if it only asks a question, confirmed.
  void PressInList(const Page& list, const std::string& address, const axo_xml::XmlNode& button) {
    const std::string func = button.GetProp("value"), kind = button.GetProp("data-type");
    Fields fields;
    for (const auto& hidden : list.html.GetNodes("//form[@class='list']/input[@type='hidden']"))
      fields.emplace_back(hidden.GetProp("name"), hidden.GetProp("value"));
    // The part after the last dot: "user.su" gives "su". Without a dot rfind() returns npos, and
    // npos + 1 is 0, so the whole name stays.
    const std::string name = func.substr(func.rfind('.') + 1);
    const bool one = name == "su" || name == "happyfilter" || name == "passredirect";
    const bool several = (kind == "group" && !one) || !button.GetProp("data-several").empty();
    if (button.GetProp("data-always").empty()) {
      int ticked = 0;
      for (const auto& row : list.html.GetNodes("//form[@class='list']//tbody/tr[td/input[@name='elid']]")) {
        if (!Fits(button, row)) continue;
        const std::string id = row.FindNode("td").FindNode("input").GetProp("value");
        // Where several rows can be ticked, an id "a, b" is sent as "a, , b"; a single id goes
        // unchanged.
        fields.emplace_back("elid", several ? str::Replace(id, ", ", ", , ") : id);
        if (++ticked == (several ? 2 : 1)) break;
      }
      // With no row that fits, the button can't be pressed, which is no trouble.
      if (!ticked) return;
    }
    fields.emplace_back("func", func);
    const std::string query = Query(fields), how = address + " [" + func + "]";
    if (kind == "group") return ExpectBack(Ask("POST", query, address), address, func, how + " with " + query);
    const Page page = Open(query, address);
    if (!page.elsewhere.empty() || !Judge(page, how + " with " + query)) return;
    // A sheet without a field "sok" has nothing to fill in: it asks whether to go on.
    if (page.html.GetNode("//main//form[@class='sheet'][not(.//input[@name='sok'])]"))
      return Confirm(page, address, func, how);
    Visit(page, address);
  }

  // -- Forms

  /// What a browser sends.
  Fields Filled(const Page& form) const {
    Fields fields;
    for (const auto& input : form.html.GetNodes(
             "(//main//form[@class='sheet'])[1]//*[@name][self::input or self::select or self::textarea]")) {
      std::string name = input.GetProp("name"), value = input.GetProp("value");
      const std::string type = input.GetProp("type");
      // Unticked boxes and disabled fields aren't sent. Buttons aren't among the inputs searched
      // for here either; Send() adds the pressed one.
      if (type == "file" || (type == "checkbox" && !Has(input, "checked")) || Has(input, "disabled")) continue;
      if (input.Name() == "textarea") value = input.Str();
      if (input.Name() == "select") {
        const auto first = input.FindNode("option");
        bool chosen = false;
        // The single "=" is meant: chosen is set when a selected option has been found, and the
        // condition stays true.
        for (auto option = input.FirstChild(); option; option = option.Next())
          if (option.IsNode() && Has(option, "selected") && (chosen = true))
            fields.emplace_back(name, option.GetProp("value"));
        // A drop-down without a selected option sends its first one; a select with "multiple" then
        // sends nothing.
        if (!chosen && first && !Has(input, "multiple")) fields.emplace_back(name, first.GetProp("value"));
        continue;
      }
      fields.emplace_back(name, value);
    }
    return fields;
  }

  void VisitForm(const Page& form, const std::string& from) {
    const std::string address = form.address,
                      func = form.html.GetNode("//main//form[@class='sheet']//input[@name='func']").GetProp("value");
    // The origin is part of the key, as in "email.edit from email": a form reached from two lists
    // has to find its way back to both.
    if (!seen_.insert(func + " from " + Parts(from)["func"]).second) return;
    // The cancel goes first, while nothing has been sent yet.
    if (const auto cancel = form.html.GetNode("//main//form[@class='sheet']/p[@class='actions']/a"))
      ExpectBack(Open(cancel.GetProp("href").substr(1), address), from, "", "Cancel of " + address);
    // For forms, untouched holds the function, a space and "OK" or the button's value, as in
    // "email.edit OK".
    if (!untouched.contains(func + " OK") && form.html.GetNode("//main//button[contains(@class, 'main')]"))
      Send(form, from, {});
    for (const auto& button : form.html.GetNodes("//main//form[@class='sheet']//button[@name='clicked_button']"))
      if (!untouched.contains(func + " " + button.GetProp("value")))
        Send(form, from, {{"clicked_button", button.GetProp("value")}});
  }

  void Send(Page form, const std::string& from, const Fields& pressed) {
    const std::string how = (pressed.empty() ? "OK" : pressed[0].second) + " of " + form.address;
    // A form can answer with a further form, which is filled from its own values and sent in turn,
    // for six steps at most.
    for (int steps = 0; steps < 6; ++steps) {
      Fields fields = Filled(form);
      // At the end, so that the pressed button wins over a field with the same name.
      fields.insert(fields.end(), pressed.begin(), pressed.end());
      const Page next = Ask("POST", Multipart(fields), form.address);
      if (!next.elsewhere.empty()) return;
      // A form that opens empty says what it wants.
      if (next.IsForm() && next.address.empty() && next.html.GetNode("//main//*[contains(@class, 'bad')]")) return;
      // A redirect or anything but a form ends the steps. The function is read from the fields
      // just sent, since a later step may have another than the first.
      if (!next.IsForm() || !next.address.empty()) return ExpectBack(next, from, Parts(Query(fields))["func"], how);
      form = next;
    }
  }

  void Confirm(const Page& page, const std::string& from, const std::string& func, const std::string& how) {
    // The question is declined first and then accepted with the fields already read, so the action
    // happens once.
    if (const auto cancel = page.html.GetNode("//main//form[@class='sheet']/p[@class='actions']/a"))
      ExpectBack(Open(cancel.GetProp("href").substr(1), ""), from, "", "Cancel of " + how);
    ExpectBack(Ask("POST", Query(Filled(page)), page.address), from, func, how + ", confirmed");
  }

  std::string session_;
  // Holds lists by function and forms as "function from list". It is never cleared, so a second
  // walk of the same Person skips what the first has seen.
  StringSet seen_;
  std::vector<std::pair<std::string, axo_xml::XmlNode>> last_;  // lists with their buttons
};

}  // namespace trials
