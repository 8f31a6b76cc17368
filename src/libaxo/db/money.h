#pragma once
#include <libaxo/axomoney.h>
#include <libaxo/db/field.h>

namespace axo_db {

/// An amount of money. Reads with two decimals, or four where two don't hold it.
class MoneyField : public Field {
 public:
  MoneyField(CustomTable* table, const std::string& name) : Field(table, name, FieldType::Money) {}

  std::string AsString() const override;
  axo_money::Money AsMoney() const { return axo_money::Money(Field::AsString()); }
  operator axo_money::Money() const { return AsMoney(); }
  operator double() const;

  MoneyField& operator=(double value);
  MoneyField& operator=(const axo_money::Money& value);
  MoneyField& operator=(const MoneyField&) = default;
};

inline axo_money::Money operator+(const MoneyField& field, const axo_money::Money& amount) {
  return field.AsMoney() + amount;
}
inline axo_money::Money operator-(const MoneyField& field, const axo_money::Money& amount) {
  return field.AsMoney() - amount;
}
inline axo_money::Money operator*(const MoneyField& field, const axo_money::Money& amount) {
  return field.AsMoney() * amount;
}
inline axo_money::Money operator/(const MoneyField& field, const axo_money::Money& amount) {
  return field.AsMoney() / amount;
}

/// An exact decimal number, kept as the text that it is given: `length` digits, `precision` of them behind the point.
class DecimalField : public Field {
 public:
  DecimalField(CustomTable* table, const std::string& name, int length, int precision);

  DecimalField& operator=(const std::string& value);
  DecimalField& operator=(const DecimalField&) = default;
};

}  // namespace axo_db
