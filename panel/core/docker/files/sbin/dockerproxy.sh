#!/bin/sh
# Docker starts this for each published port, to listen there. On an address that is late after a boot, or gone, that
# would fail, and the container stay down. So it listens on the loopback then: nobody reaches such an address, and once
# it is back, the kernel leads its connections to the container.
here() {
  case $1 in *:* | 0.0.0.0 | 127.*) return 0 ;; esac
  [ -n "$(ip -4 -o address show to "$1")" ]
}

option=
for argument; do
  shift
  [ "$option" != -host-ip ] || here "$argument" || argument=127.0.0.1
  set -- "$@" "$argument"
  option=$argument
done
exec docker-proxy "$@"
