#!/bin/sh
# keeprules.sh: cron runs it each minute. Guides on nftables end with "nft -f /etc/nftables.conf", and that file begins with
# flushing all rules. The service "nftables" hears nothing of it, and customers' programs would reach what the panel closes
# to them. The rules of the page "Firewall" wait for a boot: whoever is shut out by one may have flushed them for that.
PATH=/usr/sbin:$PATH
exec 2>/dev/null # cron would mail it each minute: a container may not have rules, or an administrator's file has a mistake
for kept in /etc/tmpfiles.d/panvera-log-*.conf /etc/tmpfiles.d/panvera-cache-*.conf; do
  [ ! -e "$kept" ] || [ -d "$(cut -d ' ' -f 2 "$kept")" ] || systemd-tmpfiles --create "$kept" # see keep_folder in common.sh
done
there=$(nft list tables) || exit 0
sed -n 's/^ExecStopPost=-.* //p' /etc/systemd/system/nftables.service.d/panvera-*.conf | while read -r file; do
  table=$(sed -n '/^table /{ s/ *{\?$//p; q }' "$file")
  [ -z "$table" ] || echo "$there" | grep -qxF "$table" || nft -f "$file"
done
# A restart of that service flushes them for a moment, too, and a program that asks all the time would have what the cloud
# tells. So the kernel also knows no way there for customers, which nobody flushes: systemd-networkd leaves a "kernel" rule.
cloud=/etc/panvera-cloud.nft known=/run/panvera-cloud.nft
[ -e $cloud ] && ! cmp -s $cloud $known || exit 0
for ip in ip ip6; do
  rule="ip -f inet${ip#ip} rule"
  while $rule delete pref 169 protocol kernel; do :; done
  for to in $(sed -n "s/^[[:space:]]*$ip daddr {\([^}]*\)} \(tcp dport != 53 .*\|.\)$/\1/p" $cloud | tr , ' '); do
    for ids in $(sed -n 's/.*set customers .*elements = {\([^}]*\)}.*/\1/p' $cloud | tr , ' '); do
      $rule add pref 169 to "$to" ipproto tcp dport 54-65534 uidrange "${ids%-*}-${ids#*-}" prohibit protocol kernel
    done
  done
done
cp $cloud $known
