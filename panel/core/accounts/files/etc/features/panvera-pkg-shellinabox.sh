#!/bin/sh
# The front server starts the terminal's daemon itself, for each session. The package's own service would offer a
# log-in to everybody on port 4200.
# shellcheck disable=SC1091 # it lies there in the installation
set -eu
. etc/features/common.sh

service_stop shellinabox
