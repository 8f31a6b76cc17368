#!/bin/sh
# crontables.sh: before cron starts, sets aside customers' tables of jobs by which it would end, and with it everybody's.
# For each job it keeps a copy of all variables that stand before it: a table of 2 MB can need 15 GB of memory.
#
# cron passes over a table with such rights, and its log says so. Its owner can still read and replace it.
cd /var/spool/cron/crontabs || exit
{
  find . -type f -size +10M # cron takes 10,000 lines of 1,000 letters
  find . -type f ! -size +10M -exec awk '
    FNR == 1 { variables = memory = 0 }
    /^[ \t]*(#|$)/ { next }
    /^[ \t]*[0-9*@][^ \t=]*[ \t]+[^ \t=]/ { memory += variables; if (memory > 1e7) { print FILENAME; nextfile } next }
    { variables += length }' {} +
} | xargs -r -d '\n' chmod u+x
