# awk -f follow.awk -v rest=FILE OWNERS ADDRESSES ALIASES: prints the lines of which Postfix's map of addresses is made.
# What stays on this server is followed here. So Postfix refuses whom nobody knows, and brings a letter once by however
# many ways.
#
# Into FILE goes an alias BOX+DOMAIN+ for each BOX+DOMAIN, with what is left to Postfix: other servers' addresses, which
# may send a letter back, and the responder.

BEGIN {
  nobody = "postfix_err_nouser"
  longest_list = 100   # that is followed here
  most_ways = 500      # Postfix takes no letter with an address that leads to over 1,000
  most_names = 100000  # that an account's domains have from others: the map is made at each change, while people wait
}

/^[[:blank:]]*(#|$)/ { next }
FILENAME == ARGV[1] { owner["@" $1] = $2; next }
FILENAME == ARGV[2] {
  if (!/^[[:blank:]]/) {  # else the last line goes on
    key = tolower($1)
    $1 = ""
    if (key in to) key = ""  # the first one counts
    else {
      keys[++lines] = key
      at = index(key, "@")
      if (at > 1) name[substr(key, at), ++names[substr(key, at)]] = substr(key, 1, at - 1)
    }
  }
  sub(/[[:blank:]]#.*/, "")
  gsub(/[,[:blank:]]+/, " ")
  sub(/^ /, "")
  to[key] = to[key] (to[key] == "" ? "" : " ") $0
  next
}
!/^[[:blank:]]/ {
  entry = /^[^":]+[+][^":]+:/ ? substr($0, 1, index($0, ":") - 1) : ""
  if (entry in list) entry = ""
  sub(/^[^:]*:/, "")
}
{ list[entry] = list[entry] $0 }

# "ann+shop" is "ann", unless somebody has just that name.
function stem(address) {
  if (address ~ /^[^+@]+[+][^@]*@/) sub(/[+][^@]*/, "", address)
  return address
}
function named(address) { return !(address in to) && stem(address) in to ? stem(address) : address }

# Parts an entry's forwards to this server from the rest. A long list stays whole.
function part_entry(entry,  part, n, i, address) {
  n = split(list[entry], part, ",")
  if (n > longest_list) {
    far[entry] = "," list[entry]
    return
  }
  for (i = 1; i <= n; ++i) {
    address = part[i]
    gsub(/^[[:blank:]]+|[[:blank:]]+$/, "", address)
    if (address ~ /^[^"|\/:@[:blank:]]+@/ && substr(address, index(address, "@")) in to)
      near[entry] = near[entry] named(address) " "
    else
      far[entry] = far[entry] "," part[i]
  }
}

# The targets, with the forwards to this server in the place of their entry.
function opened(targets,  part, n, i, text) {
  n = split(targets, part, " ")
  for (i = 1; i <= n; ++i)
    text = text (part[i] in near ? near[part[i]] (part[i] in far ? part[i] "+ " : "") : part[i] " ")
  return substr(text, 1, length(text) - 1)
}

# Where an address of this server leads in one step.
function led(address,  at, domain) {
  if (address in to) return opened(to[address])
  at = index(address, "@")
  domain = substr(address, at)
  if (!at || !(domain in to)) return ""
  return named((to[domain] ~ /^@/ ? substr(address, 1, at - 1) : "") to[domain])
}

# Whether that ends soon, taken as Postfix does: it follows an address again, unless that leads to itself.
function has_few_ways(address,  way, ways, part, n, i, j, box) {
  if (to[address] in few) return 1  # an alias: the table has it behind its box
  way[ways = 1] = address
  for (i = 1; i <= ways; ++i) {
    if (way[i] in box) continue
    n = split(led(way[i]), part, " ")
    if (way[i] in endless || ways + n > most_ways) {
      endless[address]
      return 0
    }
    for (j = 1; j <= n; ++j) {
      way[++ways] = part[j]
      if (part[j] == way[i]) box[part[j]]
    }
  }
  few[address]
  return 1
}

function is_lost(address,  target, steps) {
  for (; address != nobody; address = target) {
    target = led(address)
    if (target == "" || address in to && (target == address || target ~ / /)) return 0
    if (++steps > most_ways) return 1
  }
  return 1
}

# The targets, without those that lead to nobody where one of the others keeps its mail. Whoever has left a company is often
# still among those who get what comes to "info", and each customer who writes there would hear that it was refused.
function known(targets,  part, n, i, text, is_kept) {
  n = split(targets, part, " ")
  for (i = 1; i <= n; ++i) {
    if (part[i] in to && index(" " to[part[i]] " ", " " part[i] " ")) is_kept = 1
    if (n > 1 && !is_lost(part[i])) text = text " " part[i]
  }
  return n > 1 && is_kept ? substr(text, 2) : targets
}

# The domain gets the names of those to which it leads the unknown, and then the last one's way, if that leads anywhere.
function print_domain(own,  domain, seen, i, address) {
  for (domain = to[own]; domain ~ /^@/ && domain in to; domain = to[domain]) {
    if (domain == own || domain in seen) return
    seen[domain]
    for (i = 0; i <= names[domain]; ++i) {  # 0 is the domain itself: long chains count too
      if (++taken[owner[own]] > most_names) {
        print own "\t" to[own]  # Postfix takes the unknown too, and sends them back
        return
      }
      address = name[domain, i] own
      if (named(address) in to || address in printed) continue
      if (stem(address) in printed && printed[stem(address)] != domain) continue
      printed[address] = domain
      print address "\t" name[domain, i] domain
    }
  }
  if (!is_lost(domain)) print own "\t" domain
}

END {
  printf "" >rest
  for (i = 1; i <= lines; ++i)
    if (keys[i] ~ /^@/) to[keys[i]] = named(to[keys[i]])
  for (entry in list) {
    part_entry(entry)
    if (entry != "") print entry "+: " (entry in far ? substr(far[entry], 2) : "\"/dev/null\"") >rest
  }
  for (i = 1; i <= lines; ++i)
    if (keys[i] ~ /^@/) print_domain(keys[i])
    else print keys[i] "\t" (has_few_ways(keys[i]) ? known(opened(to[keys[i]])) : to[keys[i]])
}
