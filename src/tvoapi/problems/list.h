#pragma once
#include <tvoapi/filter.h>
#include <tvoapi/problems/solve.h>

#include <string>

/// The pages of problems. An element is a problem's type, a blank and its id, or the key of its record.
namespace tvo_api {

class ProblemsFilter : public FilterAction {
 public:
  using FilterAction::FilterAction;
  void FormTune(Session& ses) const override;
  std::string OnSetValue(Session& ses, std::string& data, const axo_xml::XmlNode& field, const std::string& name,
                         const std::string& value) const override;
  /// The query with what the caller has chosen.
  std::string AddFilter(const Session& ses, const std::string& query) const;
};

/// Users see their own problems, administrators those of nobody as well, or all. Who looks has no notices any more.
class ActionProblems : public StdListAction {
 public:
  ActionProblems();
  void List(Session& ses) const override;
  void Get(Session& ses, const std::string& elid) const override;
  void Set(Session& ses, const std::string& elid) const override;
  void Del(Session& ses, const std::string& elid) const override;

 private:
  ProblemsFilter filter_;
  ActionProblemsSolve solve_;
};

/// When a problem was reported.
class ProblemsLog : public ListAction {
 public:
  ProblemsLog() : ListAction("problems.log", axo_access::AccessUser) {}
  void List(Session& ses) const override;
};

}  // namespace tvo_api
