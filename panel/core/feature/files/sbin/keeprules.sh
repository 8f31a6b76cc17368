#!/bin/sh
# keeprules.sh: cron runs it each minute. Guides on nftables end with "nft -f /etc/nftables.conf", and that file begins with
# flushing all rules. The service "nftables" hears nothing of it, and customers' programs would reach what the panel closes
# to them. The rules of the page "Firewall" wait for a boot: whoever is shut out by one may have flushed them for that.
PATH=/usr/sbin:$PATH
exec 2>/dev/null # cron would mail it each minute: a container may not have rules, or an administrator's file has a mistake
for log in /etc/tmpfiles.d/panvera-log-*.conf; do
  folder=${log##*-log-}
  [ ! -e "$log" ] || [ -d "/var/log/${folder%.conf}" ] || systemd-tmpfiles --create "$log" # see keep_logs in common.sh
done
there=$(nft list tables) || exit 0
sed -n 's/^ExecStopPost=-.* //p' /etc/systemd/system/nftables.service.d/panvera-*.conf | while read -r file; do
  table=$(sed -n '/^table /{ s/ *{\?$//p; q }' "$file")
  [ -z "$table" ] || echo "$there" | grep -qxF "$table" || nft -f "$file"
done
