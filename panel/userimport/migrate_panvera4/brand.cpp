/*
 * Carries the old panel's look over in two steps. BrandStore puts the theme's settings into the
 * store, and BrandRestore copies the logo files straight from the old panel's folder, which must
 * still be there by then.
 */
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>

#include "messages.h"
#include "oldpanel.h"
#include "restorers.h"
#include "stages.h"
#include "store.h"

namespace migrate {
namespace {

constexpr char Theme[] = "tessel", ThemeDir[] = "skins/tessel";

}  // namespace

void BrandStore(const axo_xml::Xml& store) {
  const auto row = AddData(store, "func", "brand").AppendChild("elem");
  // Only elements without children are settings here; empty ones are dropped.
  for (const auto& setting : CallFunc("brand", {{"theme", Theme}}).GetNodes("/doc/*[count(*)=0]"))
    if (!setting.Str().empty()) row.AppendChild(setting);
  // The theme's name is added after this test, since with it the row would never look empty.
  if (row.FirstChild()) {
    row.AppendChild("theme", Theme);
  } else {
    row.Unlink();
  }
}

int BrandRestore(Done& done) {
  const std::string old = axo_file::ConcatPath(OldPanelDir, ThemeDir, "local");
  const std::string marker = axo_file::ConcatPath(ThemeDir, "local_panvera");
  const bool has_place = axo_file::Exists(marker);
  // The marker file holds the name of a folder within the theme; Trim removes the line end around
  // it. Without a marker target stays empty and isn't used for copying.
  const std::string target = has_place ? axo_file::ConcatPath(ThemeDir, str::Trim(axo_file::Read(marker))) : "";
  const struct {
    const char *old, *now;
  } images[] = {{"logo.png", "logo-panvera.png"},
                {"login-logo.png", "login-logo-panvera.png"},
                {"favorite.ico", "favicon-panvera.ico"}};
  for (const auto& image : images) {
    const std::string source = axo_file::ConcatPath(old, image.old), copy = axo_file::ConcatPath(target, image.now);
    if (!axo_file::Exists(source)) continue;
    if (has_place)
      done.Once(copy, [&] { axo_file::CopyFile(source, copy); });
    else
      OutLogError("Panvera 5 has no place for the logo '%s': it is left out", source.c_str());
  }
  return 0;
}

}  // namespace migrate
