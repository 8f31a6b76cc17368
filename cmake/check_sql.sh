#!/usr/bin/env bash
# Values get into SQL in one way. Run in the source folder: fails, with file and line, where somebody quotes one himself.
# Left out are the layer that quotes, what hands it on, and the drivers of customers' database servers.
found=$(grep -rnE --include=*.cpp --include=*.h --exclude-dir=tests '\bEscapeValue\(|\btvo_db::Escape\b' src panel platform |
  grep -vE '^(src/libaxo/db/|platform/drivers/|src/tvoapi/db(data|filter)\.|panel/tvodb/(module\.cpp|tvodb\.h):|panel/database/(mysql|postgresql)/)')
[ -z "$found" ] && exit
sed 's/^\([^:]*:[0-9]*\):/\1: error: a value is put into SQL by hand:/' <<<"$found"
echo 'Write "?" and give the value behind the text: DbFind("name = ? AND users = ?", name, user->Id); so do DbDelete, Query and'
echo 'Column. For a condition that is put together: tvo_db::Sql("users = ?", user->Id), or the Sql of its own database.'
exit 1
