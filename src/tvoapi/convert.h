#pragma once
#include <string>

namespace tvo_api {

/// Turns a value as it is stored into the text that people read, and back. Converters are shared and stay.
class Converter {
 public:
  /// From the shown text to the stored form.
  virtual std::string Encode(const std::string& shown) const = 0;
  /// From the stored form to the shown text.
  virtual std::string Decode(const std::string& stored) const = 0;

 protected:
  ~Converter() = default;
};

/// "bytes", "money", "date", "punycode" and so on. An unknown name gives one that changes nothing.
const Converter* GetConverter(const std::string& name, const std::string& lang);

}  // namespace tvo_api
