#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>
#include <userimport/transport/source.h>

#include <iosfwd>
#include <string>
#include <type_traits>

namespace userimport_bin {

/// A parameter of the file; empty when it is missing.
std::string Param(const StringMap& params, const std::string& name);

/// How the parameter file says that an administrator gets into the source.
userimport::Login LoginOf(const StringMap& params);

/// A call of a function of this server's panel.
axo_xml::Xml Here(const std::string& query, const StringMap& params = {});

/// The source's panel, for a run that takes hours: a session that has ended meanwhile is opened anew.
class SourcePanel {
 public:
  enum Caller { Admin, User };  // the user who moves in

  explicit SourcePanel(const StringMap& params);

  axo_xml::Xml Query(Caller caller, const std::string& query);
  /// A list of what the user has. One that he may not see, or that the source has no software for, is empty, unless the
  /// administrator sees something of his in it.
  axo_xml::Xml List(const std::string& func);
  void Detalize(Caller caller, const std::string& form, const std::string& key_field, const axo_xml::XPath& elems);
  /// Saves the file with which the user's query at that address is answered. One of more than `limit` bytes is cut, and
  /// leaves a failed stream.
  void Download(const std::string& url, const std::string& query, std::ostream& file, size_t limit);

 private:
  template <class Call>
  std::invoke_result_t<Call, const std::string&> As(Caller caller, Call call);
  void LogIn(Caller caller);

  userimport::Login login_;
  std::string user_;
  std::string session_[2];
};

}  // namespace userimport_bin
