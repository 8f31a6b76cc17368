# shellcheck shell=sh
# What the set-up scripts of mail servers and filters share; read it after common.sh.

# The certificate that the servers show where a domain has none of its own.
mail_cert=/etc/ssl/certs/ssl-cert-snakeoil.pem
mail_key=/etc/ssl/private/ssl-cert-snakeoil.key

# default_certificate: makes it, unless it is there.
default_certificate() {
  if [ ! -s "$mail_cert" ] || [ ! -s "$mail_key" ]; then make-ssl-cert generate-default-snakeoil --force-overwrite; fi
} >&2

# restarts_freely SERVICE: systemd gives up on a service after five quick starts, and a restore asks for hundreds.
restarts_freely() {
  printf '[Unit]\nStartLimitIntervalSec=0\n' | put - "/etc/systemd/system/$1.service.d/panvera.conf"
}

# exim_hook PLACE NAME [FILE]: puts a filter's lines into Exim's configuration, or takes them out without FILE.
# exim4.conf tells where the places are: main, rcpt, rcpt-last, data and delivery. Restarting Exim is the caller's.
exim_hook() (
  folder=/etc/exim4/panvera/$1.d
  if [ $# -gt 2 ]; then put "$3" "$folder/$2" || exit; else rm -f "$folder/$2"; fi
  [ -d "$folder" ] || exit 0
  # Exim can't include a folder.
  find "$folder" -type f ! -name '.*' | sort | xargs -r cat | put - "$folder.conf"
)
