#!/bin/sh
# crontables.sh: before cron starts, sets aside customers' tables of jobs by which it would end, and with it everybody's.
# For each job it keeps a copy of all variables that stand before it: a table of 2 MB can need 15 GB of memory. One that is
# set again takes the place of the former.
#
# cron passes over a table with such rights, and its log says so. Its owner gets no other one until an administrator takes
# him out of /etc/cron.deny: he could bring it back each minute, and cron would end before it runs anybody's jobs.
cd /var/spool/cron/crontabs || exit
{
  find . -type f ! -name root -size +10M # cron takes 10,000 lines of 1,000 letters
  find . -type f ! -name root ! -size +10M -exec awk '
    FNR == 1 { variables = memory = 0; split("", sizes) }
    /^[ \t]*(#|$)/ { next }
    /^[ \t]*[0-9*@]/ { # a job, also with a "=" in it that sets nothing for cron, as in "5;=\"x\" * * * * true"
      memory += variables
      if (memory > 1e7) { print FILENAME; nextfile }
    }
    /^[ \t]*[0-9*@][^[:space:]=]*[[:space:]]+[^[:space:]=]/ { next }
    match($0, /^[ \t]*[A-Za-z_][A-Za-z0-9_]*[ \t]*=/) {
      name = substr($0, 1, RLENGTH)
      variables -= sizes[name]
      sizes[name] = length
    }
    { variables += length }' {} +
} | while read -r table; do
  chmod u+x "$table"
  name=${table#./}
  ! id "$name" >/dev/null 2>&1 || grep -qsxF -e "$name" /etc/cron.deny || echo "$name" >>/etc/cron.deny
done
