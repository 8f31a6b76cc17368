#include "localpanel.h"

namespace userimport_bin {

AxoOptionSet::AxoOptionSet(axo_client::Client& panel) {
  const auto answer = panel.Query("func=optionlist").xml;
  for (const auto& option : answer.GetNodes("/doc/elem/*[text()='on']")) names_.insert(option.Name());
}

std::string GetServerNameByType(const axo_xml::Xml& servers, const std::string& type) {
  const std::string of_type = "/doc/elem[type=" + axo_xml::EscapePropValue(type);
  for (const char* which : {" and (host='localhost' or host='127.0.0.1')]/name", "]/name"})
    if (const auto name = servers.GetNode(of_type + which)) return name.Str();
  return {};
}

}  // namespace userimport_bin
