/*
 * Decides which language and theme a connection uses. Wishes of the caller go through set_lang and
 * set_theme, which store only what passes their checks and log the rest. GetLangWeight rates a
 * language from a table that is filled from the browser's header on first use, and set_lang puts
 * its own choice into that same table.
 */
#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/connection/data.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api {

using conn::logger;

std::string BaseConnection::lang() const {
  return Get().lang.empty() ? axo_cf::GetParam("DefaultLang") : Get().lang;
}

std::string BaseConnection::theme() const {
  return Get().theme;
}

double BaseConnection::GetLangWeight(const std::string& lang) const {
  auto& weights = data_->weights;
  if (weights.empty()) {
    for (std::string& weight : str::Split<StringVector>(env("HTTP_ACCEPT_LANGUAGE"), ",")) {
      // "de-DE;q=0.8" gives code "de" and leaves "0.8" in weight; a plain "en" leaves nothing and
      // counts as 1.0. The first entry for a code wins, so "de-DE,de;q=0.8" keeps 1.0.
      const std::string code = str::CGetWord(str::GetWord(weight, std::string(";q=")), '-');
      weights.try_emplace(code, weight.empty() ? 1.0 : str::Double(weight));
    }
  }
  return weights.try_emplace(lang, lang == axo_cf::GetParam("DefaultLang") ? 0.1 : 0).first->second;
}

void BaseConnection::set_lang(const std::string& lang, bool check) {
  if (check) {
    StringSet langs;
    GetLangs(langs);
    if (!langs.contains(lang)) {
      AXO_LOG(logger, WARNING, "Bad lang '%s' ignored", lang.c_str());
      return;
    }
    BaseConnection::GetLangWeight(lang);  // reads the header first, which would replace nothing afterwards
    // Far above the 1.0 of a header entry without a q value.
    Set().weights[lang] = 100;
  }
  Set().lang = lang;
  axo_client::DefaultLang(lang);
}

void BaseConnection::set_theme(const std::string& theme) {
  std::string name = theme;
  // The name becomes a directory below "skins". "." and ".." have to be refused by name, because
  // they would pass the Exists test.
  if (!theme.empty() && test::FileName(name) && theme != "." && theme != ".." && theme != "common" &&
      theme != "dodado" && axo_file::Exists(axo_file::ConcatPath("skins", theme))) {
    Set().theme = theme;
  } else {
    AXO_LOG(logger, WARNING, "Bad theme '%s' ignored", theme.c_str());
  }
}

std::string BaseConnection::GetDefaultTheme() const {
  const std::string agent = env("HTTP_USER_AGENT");
  for (const char* mobile : {"Mobile", "Android", "iPhone", "iPad"})
    if (agent.find(mobile) != std::string::npos) return "z-mobile";
  return axo_cf::GetParam("DefaultTheme");
}

}  // namespace tvo_api
