#!/bin/sh
# Each call of Sendmail, and so each letter of a site, takes a minute while the server's name has no dot. Hosters' images
# call it "web1", and many write /etc/hosts anew at each boot: so this runs before each start.
name=$(hostname)
case $name$(hostname -f) in *.*) exit ;; esac
address=$(getent hosts "$name" | sed 's/ .*//; q')
sed -i "1i ${address:-127.0.1.1} $name.localdomain $name" /etc/hosts || true # a container's is fixed
