#!/bin/sh
# bind-options.sh: before each start of BIND, which refuses an option that stands there twice. Guides for secondary name
# servers, on hardening and for small servers have people write into named.conf.options who may fetch zones, and how much
# memory BIND may take, as the panel has done. Theirs count.
options=/etc/bind/named.conf.options
for _ in 1 2; do
  # BIND names the second of them, which is the panel's when theirs stands above it, and no further fault.
  case $(named-checkconf) in
    "$options:"*"'allow-transfer' redefined"* | /etc/bind/panvera-transfers.conf:*"'allow-transfer' redefined"*)
      sed -i '/panvera-transfers\.conf/d' $options ;;
    "$options:"*"'max-cache-size' redefined"*) sed -i '/^\tmax-cache-size 10%;$/d' $options ;;
  esac
done
