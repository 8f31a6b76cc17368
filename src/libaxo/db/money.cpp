/*
 * Converts money and decimal columns between the stored text and numbers: what is assigned ends in
 * Set as text, and a double is read from the formatted amount.
 */
#include <libaxo/axostr.h>
#include <libaxo/db/money.h>

namespace axo_db {

std::string MoneyField::AsString() const {
  const std::string text = Field::AsString();
  // An empty column stays empty instead of turning into an amount of zero.
  return text.empty() ? text : axo_money::Money(text).AsString();
}
MoneyField::operator double() const {
  return str::Double(AsString());
}
MoneyField& MoneyField::operator=(double value) {
  Set(str::Str(value, 4));
  return *this;
}
MoneyField& MoneyField::operator=(const axo_money::Money& value) {
  Set(value.AsString());
  return *this;
}

DecimalField::DecimalField(CustomTable* table, const std::string& name, int length, int precision)
    : Field(table, name, FieldType::Decimal) {
  info().size = length;
  info().precision = precision;
}
DecimalField& DecimalField::operator=(const std::string& value) {
  Set(value);
  return *this;
}

}  // namespace axo_db
