#!/bin/sh
set -eu
[ "$1" = on ] || exit 0

# Earlier versions made the sites' files without these lines.
for conf in /etc/webanalyzer.conf.d/webalizer/*.conf; do
  [ ! -e "$conf" ] || grep -q '^TopUsers' "$conf" || echo 'TopUsers 0' >>"$conf"
  [ ! -e "$conf" ] || grep -q '^HTMLHead' "$conf" || echo 'HTMLHead <meta charset="utf-8">' >>"$conf"
done

echo "Analyzer webalizer {"
echo "	ConfPath /etc/webanalyzer.conf.d/webalizer/__NAME__.conf"
echo "	BinPath /usr/bin/webalizer"
echo "	Lang en"
for lang in de es fr it nl pl pt ru tr; do
  [ ! -e "/usr/share/locale/$lang/LC_MESSAGES/webalizer.mo" ] || echo "	Lang $lang"
done
echo "}"
