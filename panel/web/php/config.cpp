#include <libaxo/axoerr.h>
#include <web/php/config.h>

#include <algorithm>

namespace php {
namespace {

using enum ExtensionDesc::State;

void RefuseIn(std::initializer_list<ExtensionDesc::State> states, const ExtensionDesc& extension) {
  if (std::ranges::count(states, extension.state)) throw axo_err::Error("php", "ext_state");
}

}  // namespace

std::string ToSesValue(ValueState state) {
  constexpr const char* words[] = {"yes", "no", "no_value", "admin_value", "domain_value"};
  const auto index = static_cast<size_t>(state);
  return index < std::size(words) ? words[index] : "";
}

PHPConfig::PHPConfig(std::shared_ptr<PHPConfReader> reader, std::shared_ptr<PHPConfWriter> writer)
    : reader_(std::move(reader)), writer_(std::move(writer)) {}

void PHPConfig::ListParams(Params& params) {
  if (reader_) reader_->ListParams(params);
}

ParamDesc PHPConfig::GetParam(const std::string& name) {
  return reader_ ? reader_->GetParam(name) : ParamDesc();
}

void PHPConfig::SetParam(const std::string& name, const ParamValues& values) {
  if (writer_) writer_->SetParam(name, values);
}

void PHPConfig::DropParam(const std::string& name) {
  if (writer_) writer_->DropParam(name);
}

void PHPConfig::CheckParams() {
  if (reader_) reader_->CheckParams();
}

void PHPConfig::ListExtensions(Extensions& extensions) {
  if (reader_) reader_->ListExtensions(extensions);
}

ExtensionDesc PHPConfig::FindExtension(const std::string& name) {
  Extensions extensions;
  ListExtensions(extensions);
  const auto found = extensions.find(name);
  if (found == extensions.end()) throw axo_err::Missed("php_ext", name);
  return found->second;
}

void PHPConfig::EnableExtension(const std::string& name) {
  if (!writer_) return;
  const auto extension = FindExtension(name);
  if (extension.enabled) return;
  RefuseIn({Compiled, Uninstalled, Installing}, extension);
  writer_->EnableExtension(name, extension);
}

void PHPConfig::DisableExtension(const std::string& name) {
  if (!writer_) return;
  const auto extension = FindExtension(name);
  RefuseIn({Compiled, Uninstalled, Installing}, extension);
  if (extension.enabled) writer_->DisableExtension(name, extension);
}

void PHPConfig::InstallExtension(const std::string& name) {
  if (!writer_) return;
  const auto extension = FindExtension(name);
  RefuseIn({Compiled, Installed}, extension);
  if (extension.state == Uninstalled) writer_->InstallExtension(name, extension);
}

void PHPConfig::UninstallExtension(const std::string& name) {
  if (!writer_) return;
  const auto extension = FindExtension(name);
  RefuseIn({Compiled, Uninstalled}, extension);
  if (extension.state == Installed) writer_->UninstallExtension(name, extension);
}

void PHPConfig::Post() {
  if (!reader_ || !writer_) return;
  writer_->Post();
  reader_->DropCache();
}

void PHPConfig::GetModes(StringSet& modes) {
  if (reader_) reader_->GetModes(modes);
}

bool PHPConfig::IsMultiMode() {
  return reader_ && reader_->IsMultiMode();
}

}  // namespace php
