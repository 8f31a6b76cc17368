#pragma once
#include <string>

#include "kit/system.h"

namespace testkit {

/// Chromium without a window, inside a throwaway system. It is driven as a person would do it: by what is on the page.
/// A place on the page is a CSS selector. Everything waits until the page is there, and throws when it takes too long.
///
///   Browser browser(system());
///   browser.Open("https://127.0.0.1:1500/panvera");
///   browser.Type("[name=username]", "root");
///   browser.Press("button.main");
///   EXPECT_EQ(browser.Text("h1"), "Start");
class Browser {
 public:
  explicit Browser(const System& system);
  ~Browser();
  Browser(const Browser&) = delete;
  Browser& operator=(const Browser&) = delete;

  void Open(const std::string& url);
  /// Replaces what a field holds, or chooses an option.
  void Type(const std::string& place, const std::string& text);
  void Tick(const std::string& place);
  /// Types with the keyboard and presses Enter in the same moment. Waits for the next page.
  void Enter(const std::string& place, const std::string& text);
  /// Clicks and waits for the next page. A question that the page asks is answered with yes.
  void Press(const std::string& place);
  /// The visible text there; empty when there is no such place.
  std::string Text(const std::string& place);
  bool Has(const std::string& place) { return Eval("String(!!document.querySelector(" + Js(place) + "))") == "true"; }
  /// Waits for what a script adds to the page.
  void Await(const std::string& place);
  /// Evaluates a script to a text.
  std::string Eval(const std::string& script);
  /// What a page complained about since it was opened: scripts and files that failed.
  std::string Errors();

  /// Saves a picture of the page at this width.
  void Picture(const std::string& path, int width = 1280, int height = 800);

  /// A text as a script writes it.
  static std::string Js(const std::string& text);

 private:
  struct Impl;
  Impl* impl_;
};

}  // namespace testkit
