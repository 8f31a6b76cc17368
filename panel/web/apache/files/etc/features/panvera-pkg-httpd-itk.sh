#!/bin/sh
# One script sets up both kinds of Apache.
exec etc/features/panvera-pkg-httpd.sh "$@"
