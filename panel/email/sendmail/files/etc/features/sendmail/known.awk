# awk -f known.awk ADDRESSES ALIASES: prints the aliases. Where one leads to several boxes, those that are suspended or
# deleted are left out: each customer who writes to "info" would hear that his letter was refused.

FILENAME == ARGV[1] {
  if (!(tolower($1) in to)) to[tolower($1)] = $3 == "Account" ? "suspended" : tolower($2)
  next
}

# Where an address leads in one step.
function led(address,  at, domain, plain) {
  at = index(address, "@")
  domain = to[substr(address, at)]
  if (!at || domain == "suspended") return domain
  plain = address
  if (plain ~ /^[^+@]+[+]/) sub(/[+][^@]*/, "", plain)
  if (address in to) return to[address]
  if (plain in to) return to[plain]
  sub(/^%1/, substr(address, 1, at - 1), domain)
  return domain
}

function is_lost(address) {
  gsub(/[[:blank:]]/, "", address)
  if (address !~ /^[^"\\]+@/) return 0
  address = led(tolower(address))
  if (address ~ /@/) address = led(address)  # it was an alias
  return address ~ /^(suspended|error:)/
}

/^[^":]+[+][^":]+:.*,/ {
  at = index($0, ":")
  n = split(substr($0, at + 1), part, ",")
  text = boxes = ""
  for (i = 1; i <= n; ++i)
    if (!is_lost(part[i])) {
      text = text "," part[i]
      if (part[i] !~ /"/) boxes = 1
    }
  if (boxes) $0 = substr($0, 1, at) substr(text, 2)
}
{ print }
