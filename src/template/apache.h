#pragma once
#include <template/syntax.h>

#include <map>

namespace axo_template {

/// Grouped: Options, ServerAlias, DirectoryIndex. Constant: SSLProtocol, SSLCipherSuite, and php_admin_value with the
/// name of its setting.
class Apache : public BaseConfig {
 public:
  using BaseConfig::BaseConfig;

  bool StartsSection(const std::string& line) const override;
  bool EndedSection(const std::string& line) const override;
  std::string GetCommentChar() const override { return "#"; }
  bool IsConstExpression(const std::string& line) const override;
  std::string GetKeyFieldConstParam(const std::string& line) const override;

  bool IsUniqueParam(const std::string& line) const override;
  LineIterator RegisterUniqueParam(const std::string& path, LineIterator& pos) override;
  LineIterator AppendUniqueParam(const std::string& path, LineIterator pos, const std::string& line) override;
  void RemoveUniqueParam(const std::string& path, const std::string& line, bool all, LineGroup& removed) override;
  /// Leaves Options alone: its words are only ever added and removed.
  void ChangeUniqueParam(const std::string& path, LineIterator& pos, const std::string& line,
                         LineGroup& removed) override;
  void ForgetUniqueParams(const std::string& path) override;

  /// The line, indented for that section.
  std::string PrepareLine(const std::string& path, const std::string& line) const;

 private:
  /// Keeps a section's options on one line, each word once. Without words the line is empty, but keeps its place.
  class ParseOptions {
   public:
    explicit ParseOptions(Apache& owner) : owner_(owner) {}
    LineIterator Register(const std::string& path, LineIterator& pos);
    LineIterator Append(const std::string& path, LineIterator pos, const std::string& line);
    void Remove(const std::string& path, const std::string& line, bool all);
    void Forget(const std::string& path) { sections_.erase(path); }

   private:
    struct Options {
      LineIterator line;
      StringList words = {};
    };
    void Add(const std::string& path, const std::string& line);

    Apache& owner_;
    std::map<std::string, Options> sections_;
  };

  /// Spreads a directive with many values over lines that Apache can read.
  class ParseHugeParam {
   public:
    explicit ParseHugeParam(Apache& owner) : owner_(owner) {}
    void Register(const std::string& path, LineIterator pos) { Group(path, *pos).push_back(pos); }
    LineIterator Append(const std::string& path, LineIterator pos, const std::string& line);
    void Change(const std::string& path, LineIterator& pos, const std::string& line, LineGroup& removed);
    void Remove(const std::string& path, const std::string& line, bool all, LineGroup& removed);
    void Forget(const std::string& path) { groups_.erase(path); }

   private:
    /// Cuts off the values for one line.
    static std::string GetPartParam(std::string& values);
    static StringList Pieces(const std::string& line);
    LineGroup& Group(const std::string& path, const std::string& line);

    Apache& owner_;
    std::map<std::string, std::map<std::string, LineGroup>> groups_;  // by section and directive
  };

  ParseOptions options_{*this};
  ParseHugeParam huge_{*this};
};

}  // namespace axo_template
