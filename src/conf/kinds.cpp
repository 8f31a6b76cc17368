/*
 * Reads records from the tokens of a Cf and gives the text from which new ones are made. A Parse
 * looks at the current token, returns false when no record of its kind begins there, and otherwise
 * steps the Cf on and caches what it finds. Fields are taken in the order of fields(), so a class
 * must declare them as they stand in the file.
 */
#include <conf/cf.h>
#include <conf/kinds.h>

// Lines.

LineDataSet::LineDataSet(const std::string& keyword, ConfDataSet* parent)
    : ConfDataSet(parent), keyword_(keyword), indent_(parent ? "\t" : "") {}

bool LineDataSet::Parse(Cf& cf) const {
  if (!cf.Is(keyword_)) return false;
  for (const dd::Field* field : fields()) {
    if (field == fields().back()) {
      cf.Rest();
    } else {
      cf.NextInLine();
    }
    cf.CacheField(*field);
  }
  return true;
}

std::string LineDataSet::NewRecordTemplate() const {
  std::string line = indent_ + keyword_;
  for (const dd::Field* field : fields()) line += " __" + field->name() + "__";
  return line + "\n";
}

bool EnumDataSet::Parse(Cf& cf) const {
  if (!NameIsValid(cf.token())) return false;
  cf.CacheField(name);
  cf.Rest();
  cf.CacheField(value);
  return true;
}

// Blocks.

BlockDataSet::BlockDataSet(const std::string& keyword, ConfDataSet* parent)
    : ConfDataSet(parent), keyword_(keyword), indent_(parent ? "\t" : "") {}

bool BlockDataSet::Parse(Cf& cf) const {
  if (!cf.Is(keyword_) || !cf.NextInLine()) return false;
  cf.CacheField(*fields()[0]);
  cf.Rest();
  if (cf.token() != "{") return false;
  while (cf.Next() && cf.token() != "}") {
    // Somebody forgot the end of this one.
    if (cf.Is(keyword_)) {
      // The keyword goes back, so that the block which begins here becomes a record of its own.
      cf.BackToken();
      return true;
    }
    if (!cf.ParseSlaves() && !ParseField(cf)) cf.SkipLine();
  }
  cf.SetInsertPos();
  return true;
}

bool BlockDataSet::ParseField(Cf& cf) const {
  // The first field was read from the block's head, so a line that begins with its name must not
  // set it again.
  return !cf.Is(fields()[0]->name()) && cf.CacheLine();
}

std::string BlockDataSet::NewRecordTemplate() const {
  return indent_ + keyword_ + " \"__" + fields()[0]->name() + "__\" {\n" + indent_ + "}\n";
}

std::string BlockDataSet::FieldPrefix(const std::string& name) const {
  return indent_ + "\t" + name + " ";
}

// Values with colons between them.

bool UnixDataSet::Parse(Cf& cf) const {
  if (cf.token().starts_with('#')) return false;
  cf.Line();
  const std::string line = cf.token();
  size_t from = 0;
  for (const dd::Field* field : fields()) {
    // Without a further colon the field runs to the end of the line, and fields that are lacking
    // come out empty: "bob::" gives "bob", then nothing at 4 and nothing at 5.
    const size_t end = std::min(line.find(':', from), line.size());
    cf.CacheField(*field, from, end - from);
    from = std::min(end + 1, line.size());
  }
  return true;
}

std::string UnixDataSet::NewRecordTemplate() const {
  std::string line;
  for (const dd::Field* field : fields()) line += (field == fields()[0] ? "__" : ":__") + field->name() + "__";
  return line + "\n";
}
