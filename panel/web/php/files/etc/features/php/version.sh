# shellcheck shell=sh
# Sets `version` to that of the system's PHP: 8.2.
# shellcheck disable=SC2034
version=$(php -n -r 'echo PHP_MAJOR_VERSION, ".", PHP_MINOR_VERSION;')
