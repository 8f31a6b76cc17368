#!/bin/sh
# Docker starts this for each published port, to listen there. On an address that is late after a boot, or gone, that
# would fail, and the container stay down. So Docker is told that all is well, and the port opens with the address.
here() {
  case $1 in *:* | 0.0.0.0 | 127.*) return 0 ;; esac
  [ -n "$(ip -4 -o address show to "$1")" ]
}

address=$(echo " $*" | sed -n 's/.* -host-ip \([^ ]*\).*/\1/p')
here "$address" || {
  echo 0 >&3
  exec 3>/dev/null
  until here "$address"; do sleep 1; done
}
exec docker-proxy "$@"
