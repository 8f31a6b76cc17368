#!/bin/sh
# bind-options.sh: before each start of BIND, which refuses an option that stands there twice. Guides for secondary name
# servers, and on hardening, have people write into named.conf.options who may fetch zones, as the panel has done. Theirs
# counts.
options=/etc/bind/named.conf.options
! named-checkconf | grep -q "^$options:.*'allow-transfer' redefined" || sed -i '/panvera-transfers\.conf/d' $options
