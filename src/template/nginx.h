#pragma once
#include <template/syntax.h>

#include <map>
#include <vector>

namespace axo_template {

/// A server block is known by its first name and by whether it speaks TLS. Grouped: listen, which may name several
/// addresses in a template and gets a line for each in the file. Constant: ssl_ciphers, ssl_protocols.
class Nginx : public BaseConfig {
 public:
  struct Listen {
    std::string address;  // empty for a bare port, a wildcard or a socket: these are flags
    std::string flags;
    std::string Str() const;
  };

  explicit Nginx(const std::string& text);

  bool StartsSection(const std::string& line) const override;
  bool EndedSection(const std::string& line) const override;
  std::string GetCommentChar() const override { return "#"; }
  std::string GetTermChar() const override { return ";"; }
  void GetIdentParams(StringSet& names) const override;
  std::string MakeSectionPath(const std::string& element, const StringMap& ident) const override;
  bool IsConstExpression(const std::string& line) const override;
  std::string GetKeyFieldConstParam(const std::string& line) const override;

  bool IsUniqueParam(const std::string& line) const override;
  LineIterator RegisterUniqueParam(const std::string& path, LineIterator& pos) override;
  LineIterator AppendUniqueParam(const std::string& path, LineIterator pos, const std::string& line) override;
  /// Only the addresses that the line names, even with `all`.
  void RemoveUniqueParam(const std::string& path, const std::string& line, bool all, LineGroup& removed) override;
  void ChangeUniqueParam(const std::string& path, LineIterator& pos, const std::string& line,
                         LineGroup& removed) override;
  void ForgetUniqueParams(const std::string& path) override { listens_.erase(path); }

  /// Adds an entry for each address of a listen line; none when the line has no ";".
  static void ParseListen(const std::string& line, std::vector<Listen>& listens);
  std::string SetIndent(const std::string& path, const std::string& line) const;

 private:
  std::map<std::string, LineGroup> listens_;  // by section
};

}  // namespace axo_template
