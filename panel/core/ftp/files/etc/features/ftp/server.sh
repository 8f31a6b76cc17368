# shellcheck shell=sh
# What the set-ups of the FTP servers share.

# add_settings SOURCE FILE: appends those settings of SOURCE, with their comments, that FILE doesn't have.
add_settings() (
  text=$(awk -F'[= \t]+' -v ours="$1" '
    FILENAME != ours { print; sub(/^[ \t]+/, ""); known[tolower($1)]; next }
    /^#/ { comment = comment $0 "\n"; next }
    !(tolower($1) in known) { if (!begun++) print "\n# For the FTP accounts of the panel."; print comment $0 }
    { comment = "" }' "$2" "$1")
  printf '%s\n' "$text" | put - "$2" "$(stat -c %a "$2")"
)

# retire FILE: a server that goes keeps no accounts. If it comes back one day, it must not let in those that were deleted
# meanwhile; the panel writes the others anew. FILE.former has what an administrator may have added by hand.
retire() {
  [ ! -s "$1" ] || { put "$1" "$1.former" 600 && : >"$1"; }
}

# put_certificate: the panel's certificate and its key, with which all three servers offer TLS, in a file of their own: they
# wouldn't work without it. When the panel starts it copies them anew.
put_certificate() {
  file=/etc/ssl/private/panvera-ftp.pem
  # With a key that doesn't fit, or asks for a pass phrase, nobody could log in.
  if public=$(openssl x509 -noout -pubkey -in etc/manager.crt 2>/dev/null) &&
    [ "$public" = "$(openssl pkey -pubout -passin pass: -in etc/manager.key 2>/dev/null)" ]; then
    awk 1 etc/manager.crt etc/manager.key | put - $file 600
  elif [ ! -s $file ]; then # the front server hasn't run yet
    openssl req -x509 -newkey rsa:2048 -nodes -days 3650 -subj "/CN=$(hostname | cut -c-64)" -keyout - -out - 2>/dev/null |
      put - $file 600
  fi
}
