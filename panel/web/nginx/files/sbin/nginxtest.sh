#!/bin/sh
# nginxtest.sh: tests nginx's configuration, also before each start, and prints what is wrong.
#
# nginx refuses a setting for all sites that stands there twice. Many guides have people write one into nginx.conf that the
# panel has set in conf.d, such as client_max_body_size. Theirs counts, and the panel's line goes.
set -u
export LC_ALL=C.UTF-8 # on a Turkish server "i" is none of sed's [a-z]
cd "$(dirname "$0")/.." && guards="$PWD/lib/lateaddress.so $PWD/lib/linkguard.so" # the test opens the sites' logs
cd /etc/nginx/conf.d || exit

# Once his own header for visitors' addresses has gone, the panel writes this one again.
! grep -qs '^# Off' cloudflare.conf || grep -rqs --exclude-dir='vhosts*' '^[^#]*real_ip_header' .. || rm cloudflare.conf

last=
until said=$(LD_PRELOAD=$guards nginx -t -q 2>&1); do
  fault=$(echo "$said" | sed -n 's/.*\[emerg\][^"]*"/"/p' | head -n 1)
  # Nor does it take two headers that name the visitor. By his, the rest of ours would believe what Cloudflare's visitors
  # write themselves.
  case $fault in
    *' in /etc/nginx/vhosts'*) ;;
    '"real_ip_header" directive is duplicate'*)
      grep -qs '^real_ip_header' cloudflare.conf &&
        echo '# Off: another file has "real_ip_header".' >cloudflare.conf &&
        continue
      ;;
  esac
  place=${fault##* in } place=${place%:*}
  # Of the sizes of answers his go together.
  line=$(echo "$fault" | sed -n 's/^"\([a-z0-9_]*\)" directive is duplicate in .*/\1 /; T; s/_buffer.*/_buffer/; p')
  # One that a site has twice, also by a file that it includes, is no matter of ours.
  case $place in /etc/nginx/nginx.conf | /etc/nginx/conf.d/*) ;; *) line= ;; esac
  ! grep -qs '^[[:space:]]*server[[:space:]]*{' "$place" || line=
  if [ -z "$line" ] || [ "$fault" = "$last" ]; then
    echo "$said"
    exit 1
  fi
  last=$fault
  grep -lsZ "^$line" curves.conf large.conf panvera-redirects.conf streams.conf uploads.conf waiting.conf ./*-answers.conf |
    xargs -0r sed -i "/^$line/d"
done
