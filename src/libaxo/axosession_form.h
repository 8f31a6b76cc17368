#pragma once
#include <libaxo/axosession.h>

#include <memory>
#include <string>

namespace axo_session {

/// Walks the inputs of a form reply in their order, and tells for each whether the conditions of the inputs before it
/// hide it, given the session's parameters.
class FormInputEnumerator {
 public:
  /// What is done with each input. Run returns false to stop the walk.
  class BaseImpl {
   public:
    virtual ~BaseImpl() = default;
    virtual bool Run(const std::string& name, axo_xml::XmlNode& node, bool hidden) = 0;
    virtual BaseSession& ses() = 0;
  };

  template <class Session, class Call>
  class Impl : public BaseImpl {
   public:
    Impl(Session& ses, Call call) : ses_(ses), call_(std::move(call)) {}
    bool Run(const std::string& name, axo_xml::XmlNode& node, bool hidden) override {
      return call_(ses_, name, node, hidden);
    }
    BaseSession& ses() override { return ses_; }

   private:
    Session& ses_;
    Call call_;
  };

  /// The call takes (session, name of the input, its element, whether it is hidden). The session must outlive the walk.
  template <class Session, class Call>
  FormInputEnumerator(Session& ses, Call call) : impl_(new Impl<Session, Call>(ses, std::move(call))) {}

  /// A reply that is not a form has no inputs.
  void Run();

  /// Whether an element of this name holds a value of the form.
  static bool IsInput(const std::string& name);

 private:
  bool ScanActive(const axo_xml::XmlNode& node);
  bool ScanHidden(const axo_xml::XmlNode& node);
  void HideFields(const axo_xml::XmlNode& input, const std::string& value);

  std::unique_ptr<BaseImpl> impl_;
  StringSet hidden_;
};

/// Collects the names of a form's inputs; made to be given to an enumerator.
class Inputs {
 public:
  enum Flags { ReadOnly = 1, Hidden = 2 };
  /// Shown inputs that can be edited; the flags add links with those that are read-only, and hidden ones.
  Inputs(StringSet& names, int flags) : names_(names), flags_(flags) {}
  bool operator()(BaseSession& ses, const std::string& name, axo_xml::XmlNode& node, bool hidden);

 private:
  StringSet& names_;
  int flags_;
};

/// Walks a form that isn't the reply of the current request: the document's own values are the parameters.
class XmlFormInputEnumerator {
 public:
  class XmlSession : public BaseSession {
   public:
    explicit XmlSession(const axo_xml::Xml& document);
    std::string Param(const std::string& name) const override;

   private:
    StringMap values_;
  };

  template <class Call>
  XmlFormInputEnumerator(const axo_xml::Xml& document, Call call) : ses_(document), inputs_(ses_, std::move(call)) {}
  XmlFormInputEnumerator(const XmlFormInputEnumerator&) = delete;

  void Run() { inputs_.Run(); }

 private:
  XmlSession ses_;
  FormInputEnumerator inputs_;
};

}  // namespace axo_session
