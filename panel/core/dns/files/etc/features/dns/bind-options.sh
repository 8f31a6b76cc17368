#!/bin/sh
# bind-options.sh: before each start of BIND, which refuses an option that stands there twice. Guides for secondary name
# servers, and on hardening, have people write into named.conf.options who may fetch zones, as the panel has done. Theirs
# counts.
options=/etc/bind/named.conf.options
# BIND names the second of them, which is the panel's when theirs stands above it.
! named-checkconf | grep -qE "^($options|/etc/bind/panvera-transfers.conf):.*'allow-transfer' redefined" ||
  sed -i '/panvera-transfers\.conf/d' $options
