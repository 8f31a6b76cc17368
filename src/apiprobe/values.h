#pragma once
#include <libaxo/axotypes.h>

#include <map>

#include "record.h"

/// Values that the panel hands out during a run, on their way from a reply into later requests. All of it is
/// forgotten when the next test file begins.
namespace apiprobe {

// ---- Where a sent form leads

/// The parameters of each such address, by the first word of its function.
inline std::map<std::string, StringMap> OkUrlParams;

void ExtractOkUrlParams(const Xml& reply);
/// Gives them to a request whose function begins with that word.
void ModifyOkUrlParams(const XmlNode& request);

// ---- A test file's `globalvariable`: a cell in the row of an object that one of its requests has made

class VariableKeeper : public Xml {
 public:
  void AddValue(const Xml& reply, const XmlNode& variable);
  /// Sets the parameter to what the cell has in parentheses.
  void ModifyVariableRequest(const XmlNode& request, const XmlNode& variable) const;
  static constexpr auto& UpdateQuery = apiprobe::UpdateQuery;

 private:
  XmlNode Item(const XmlNode& variable) const;
};

inline VariableKeeper variable_keeper;

void ApplyVariable(const Xml& test, const Xml& reply, const XmlNode& request);
void ModifyVariable(const Xml& test, const XmlNode& request);

// ---- The ids of rows, by their names

class ListObjectsKeeper {
 public:
  /// Remembers the first reply of each list.
  void AddListObject(const Xml& reply, const std::string& function);
  /// The id of the row that has the name which the request sends; empty when there is none.
  std::string FindIdFromList(const XmlNode& request) const;

  Xml lists;
};

inline ListObjectsKeeper objs_keeper;

}  // namespace apiprobe
