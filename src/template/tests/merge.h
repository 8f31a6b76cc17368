/*
 * Lets a test state a merge as a live text, a template and two maps of values, either with a
 * parser that is kept between merges or with a fresh one.
 */
#pragma once
#include <libaxo/axotypes.h>
#include <template/template.h>

/// Gives a parser these values and no others, and merges.
inline std::string Merge(axo_template::ParserTemplate& parser, const std::string& text, const StringMap& before,
                         const StringMap& after) {
  // A name that one map lacks becomes null, not the empty text, which would count as a value.
  const auto in = [](const StringMap& values, const std::string& name) -> axo_template::Value {
    if (values.contains(name)) return values.at(name);
    return axo_template::NullValue();
  };
  // Besides dropping older values, this lets ApplyTemplate work again on a parser that has already
  // merged.
  parser.ClearValues();
  for (const auto* values : {&before, &after})
    for (const auto& [name, value] : *values) parser.SetValue(name, in(before, name), in(after, name));
  // The template is rendered with the values of this moment, so they have to be set first.
  return parser.SetTemplate(text).ApplyTemplate().GetConfig();
}

inline std::string Merge(const std::string& type, const std::string& live, const std::string& text,
                         const StringMap& before, const StringMap& after) {
  axo_template::ParserTemplate parser(axo_template::GetConfigType(type, live));
  return Merge(parser, text, before, after);
}
