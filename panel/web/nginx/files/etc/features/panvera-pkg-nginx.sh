#!/bin/sh
set -eu
. etc/features/common.sh
[ "$1" = on ] || {
  service_stop nginx
  exit
}

from=etc/features/nginx
limits=/etc/systemd/system/nginx.service.d/panvera.conf

keep_folder log/nginx 755 root adm
# Where Apache showed /var/www/html before, Debian's first site would show the text of its scripts.
first=/etc/nginx/sites-available/default
[ -e /etc/nginx/vhosts ] || [ ! -e $first ] || dpkg --verify nginx-common | grep -q $first$ ||
  sed -i 's|root /var/www/html;|root /usr/share/nginx/html;|' $first
# Where somebody has deleted the panel and begun anew, the former one's host names a certificate that is gone.
[ -e etc/panel-host.pem ] || rm -f /etc/nginx/conf.d/panel-host.conf
mkdir -p /etc/nginx/vhosts /etc/nginx/vhosts-includes /etc/nginx/vhosts-resources
# The sites that Apache has had are back only after a while, and Debian's first page would answer for them until then. The
# panel's own host, which takes this one's place, keeps the wildcard, and so also answers at addresses that come later.
addresses=$(hostname -I | xargs -rn 1 | sed 's/.*:.*/[&]/; s/.*/; listen &:80/' | tr -d '\n')
sed "s/__ADDRESSES__/*:80$addresses/" etc/templates/default/nginx-closed-host.conf |
  put_once - /etc/nginx/conf.d/panel-host.conf
put_once $from/vhosts.conf /etc/nginx/conf.d/vhosts.conf
put $from/panvera-catalog.conf /etc/nginx/conf.d/panvera-catalog.conf
for part in htaccess.php visitor front-page; do put $from/$part /etc/nginx/vhosts-includes/$part; done
# What a customer has run before each of his scripts, such as a guard of their forms, isn't for htaccess.php.
printf 'auto_prepend_file = none\nauto_append_file = none\nsession.auto_start = off\n' |
  put - /etc/nginx/vhosts-includes/.user.ini
for lines in catalog challenges includes; do put $from/$lines.conf /etc/nginx/vhosts-includes/$lines.conf; done
# An administrator's error pages for all sites wouldn't count beside one of a site.
if grep -qs '^[[:space:]]*error_page' /etc/nginx/nginx.conf /etc/nginx/conf.d/*.conf; then
  rm -f /etc/nginx/vhosts-includes/405.conf
else
  put $from/405.conf /etc/nginx/vhosts-includes/405.conf
fi
# nginx refuses this setting a second time.
grep -qs '^[[:space:]]*client_max_body_size' /etc/nginx/nginx.conf /etc/nginx/conf.d/*.conf ||
  put $from/uploads.conf /etc/nginx/conf.d/uploads.conf
grep -qs '^[[:space:]]*expires' /etc/nginx/nginx.conf /etc/nginx/conf.d/*.conf ||
  put $from/panvera-redirects.conf /etc/nginx/conf.d/panvera-redirects.conf
# add_types NAME TYPES: Debian's list lacks them, and an administrator may have added the file name ending NAME.
add_types() {
  grep -qsw "$1" /etc/nginx/mime.types /etc/nginx/nginx.conf /etc/nginx/conf.d/*.conf ||
    echo "types { $2 }" | put - "/etc/nginx/conf.d/$1.conf"
}
add_types mjs 'application/javascript mjs;'         # browsers run no module of another type
add_types ics 'text/calendar ics; text/vcard vcf;' # phones offer to note an event or an address
# What is called mere data browsers save in place of playing it.
add_types flac 'audio/flac flac; audio/x-wav wav; audio/ogg oga opus; audio/aac aac; video/ogg ogv; text/vtt vtt;'
for kind in fastcgi proxy; do
  grep -qsE "^[[:space:]]*${kind}_(buffer|busy|read)" /etc/nginx/nginx.conf /etc/nginx/conf.d/*.conf ||
    sed "s/@KIND@/$kind/" $from/answers.conf | put - /etc/nginx/conf.d/$kind-answers.conf
done

# Only for an Apache on this server: from there one reaches no other.
backend=$(backend_address)
rm -f /etc/nginx/conf.d/https-backend.conf
case $backend in 127.*)
  grep -qsE '^[[:space:]]*proxy_bind' /etc/nginx/nginx.conf /etc/nginx/conf.d/*.conf ||
    sed "s/@BACKEND@/$backend/" $from/https-backend.conf | put - /etc/nginx/conf.d/https-backend.conf
  ;;
esac

# As it comes, one user's few thousand half-sent requests take all places, each for a minute.
keep_copy /etc/nginx/nginx.conf
sed -i 's/^\([[:space:]]*worker_connections[[:space:]]\{1,\}\)768;/\116384;/' /etc/nginx/nginx.conf
grep -qs '^[[:space:]]*client_header_timeout' /etc/nginx/nginx.conf /etc/nginx/conf.d/*.conf ||
  put $from/waiting.conf /etc/nginx/conf.d/waiting.conf
# An administrator's may stand in a file of its own, which nginx.conf includes.
grep -rqs --exclude-dir='vhosts*' '^[[:space:]]*ssl_ecdh_curve' /etc/nginx ||
  put $from/curves.conf /etc/nginx/conf.d/curves.conf
grep -qs '^[[:space:]]*limit_conn' /etc/nginx/nginx.conf /etc/nginx/conf.d/*.conf ||
  put $from/large.conf /etc/nginx/conf.d/large.conf
[ ! -e /etc/nginx/conf.d/large.conf ] || put_once $from/requests.conf /etc/nginx/conf.d/requests.conf
# By HTTP/2 a browser asks for up to 128 files at once, and large.conf would refuse half of them to whoever opens a map or
# a 3D model. So it lets the others wait.
streams=http2_max_concurrent_streams
if nginx -V 2>&1 | grep -q http_v2_module &&
  ! grep -qs "^[[:space:]]*$streams" /etc/nginx/nginx.conf /etc/nginx/conf.d/*.conf; then
  echo "$streams 50;" | put - /etc/nginx/conf.d/streams.conf
fi

# nginx.org's own package hasn't this file, nor the folder in which settings stand before all others.
[ -e /etc/nginx/fastcgi.conf ] ||
  { echo 'fastcgi_param SCRIPT_FILENAME $document_root$fastcgi_script_name;' && cat /etc/nginx/fastcgi_params; } |
  put - /etc/nginx/fastcgi.conf
grep -q '^[[:space:]]*include .*modules-enabled/' /etc/nginx/nginx.conf ||
  sed -i '1i include /etc/nginx/modules-enabled/90-panvera*.conf;' /etc/nginx/nginx.conf
# Each reload leaves workers behind until their last download ends, which may be never.
grep -qrs '^[[:space:]]*worker_shutdown_timeout' /etc/nginx/nginx.conf /etc/nginx/modules-enabled ||
  echo 'worker_shutdown_timeout 1h;' | put - /etc/nginx/modules-enabled/90-panvera.conf

# At an upgrade of its package nginx starts the new program itself, which would lose the library that guards the links.
echo 'env LD_PRELOAD;' | put - /etc/nginx/modules-enabled/90-panvera-guard.conf

# A restore brings the links of modules whose packages aren't here. nginx wouldn't start.
find /etc/nginx/modules-enabled -xtype l -delete

# These hold only from the next start. What goes to /etc/default is the same for the init script.
loaded=/proc/$(cat /run/nginx.pid 2>/dev/null || true)/maps
[ -e $limits ] && grep -qs 'linkguard\.so$' "$loaded" && grep -qs 'matchguard\.so$' "$loaded" && start=service_reload ||
  start=service_restart
put_once $from/limits.conf $limits
guard_service nginx linkguard
# In place of Debian's test. By its name this file comes before those that add to what is done before a start.
printf '[Service]\nExecStartPre=\nExecStartPre=-%s\n' "$PWD/sbin/nginxtest.sh" |
  put - /etc/systemd/system/nginx.service.d/00-panvera-test.conf
# When scripts take all memory, the kernel ends the largest process: with hundreds of sites that is this one, for all of them.
printf '[Service]\nOOMScoreAdjust=-600\nOOMPolicy=continue\nRestart=on-abnormal\n' |
  put - /etc/systemd/system/nginx.service.d/panvera-memory.conf
# Packages of further PHP versions bring an Apache along. After the next boot it could have the sites' port first.
is_on httpd httpd-itk ||
  printf '[Unit]\nBefore=apache2.service\n' | put - /etc/systemd/system/nginx.service.d/panvera-first.conf
for line in 'ULIMIT="-n 65536"' "export LD_PRELOAD='$PWD/lib/matchguard.so $PWD/lib/linkguard.so'"; do
  grep -qs "^${line%%=*}=" /etc/default/nginx || {
    keep_copy /etc/default/nginx
    echo "$line" >>/etc/default/nginx
  }
done

# At the nightly "rotate" nginx would give the logs of all sites to its workers' account, and so to whoever can make them
# read for him. A reload opens the logs too, and leaves them as they are.
if grep -qsE 'nginx rotate|kill -USR1' /etc/logrotate.d/nginx; then
  keep_copy /etc/logrotate.d/nginx
  sed -i 's/nginx rotate/nginx reload/; s/kill -USR1/kill -HUP/' /etc/logrotate.d/nginx
fi

. $from/earlier.sh

prlimit --nofile=65536 --pid $$ 2>/dev/null || true # the test opens the logs too
# An administrator's own buffers for a site may contradict those for all. nginx names these first where both do.
for kind in proxy fastcgi; do
  answers=/etc/nginx/conf.d/$kind-answers.conf
  if [ -e $answers ] && nginx -t -q 2>&1 | grep -q "\"${kind}_buffer"; then sed -i '/_buffer/d' $answers; fi
done
sbin/nginxtest.sh >&2
$start nginx || {
  # One that a hoster's image or the package "php" has brought along.
  holder=$(ss -Hltnp 'sport = :80' | sed -n 's/.*users:(("\([^"]*\)".*/\1/p' | grep -vx nginx | head -n 1)
  case $holder in
    '') ;;
    apache2)
      is_on httpd httpd-itk ||
        echo 'Apache has port 80. Choose it here as well, or switch it off: systemctl disable --now apache2' >&2
      ;;
    *) echo "Sites need port 80, and the program \"$holder\" has it." >&2 ;;
  esac
  exit 1
}
keep_certificates nginx /usr/share/nginx/html /etc/nginx/vhosts-includes/letsencrypt.conf /etc/nginx/vhosts

user=$(nginx_user)
echo "WebUser $user"
echo "WebGroup $(id -gn "$user")"
# The init script's test doesn't tell what is wrong.
echo "path nginx-configtest sbin/nginxtest.sh"
