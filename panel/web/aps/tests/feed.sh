# A catalogue on https://127.0.0.1:8443, for a shell to source. Its files lie in /srv/feed.
tests=$(dirname "${BASH_SOURCE[0]}")
feed=https://127.0.0.1:8443

serve() {
  mkdir -p /srv/feed
  openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=feed -addext subjectAltName=IP:127.0.0.1 \
    -keyout /srv/feed.key -out /srv/feed.crt
  cp /srv/feed.crt /etc/ssl/certs/ca-certificates.crt # alone: each download reads all of them
  cat >/srv/feed.conf <<'END'
pid /srv/feed.pid;
error_log /srv/feed.log;
events {}
http {
  access_log off;
  server {
    listen 127.0.0.1:8443 ssl;
    listen 127.0.0.1:8480;
    ssl_certificate /srv/feed.crt;
    ssl_certificate_key /srv/feed.key;
    root /srv/feed;
    location / { try_files $uri$arg_page =404; }
    location /moved.zip { return 302 /blog.zip; }
    location /plain.zip { return 302 http://127.0.0.1:8480/blog.zip; }
  }
}
END
  systemd-run nginx -c /srv/feed.conf -g 'daemon off; master_process off;'
  pack blog
}

# pack NAME [COMMAND]: the blog as NAME.zip, after the command has changed it.
pack() {
  local copy; copy=$(mktemp -d)
  cp -r "$tests/blog/." "$copy"
  (cd "$copy" && eval "${2:-}" && zip -qry "/srv/feed/$1.zip" .)
}

# entry NAME VERSION [ARCHIVE]; $id, $format and $size change what it says.
entry() {
  local file=${3:-blog}.zip
  echo "<entry><id>${id:-feed/$1/$2}</id><a:name>$1</a:name><a:version>$2</a:version><a:release>1</a:release>
    <a:repository>${format:-1.2}</a:repository><a:summary xml:lang='de'>Ein $1</a:summary><a:summary>A $1</a:summary>
    <link a:type='aps' href='$feed/$file' length='${size:-$(stat -c %s "/srv/feed/$file")}'/>
    <a:platforms><a:platform name='${platform:-Linux}'/></a:platforms></entry>"
}

# page NUMBER LAST, with its entries on the input.
page() {
  echo "<feed xmlns='http://www.w3.org/2005/Atom' xmlns:a='urn:aps:repo'>
    <link rel='last' href='$feed/all.atom?page=$2'/>$(cat)</feed>" >"/srv/feed/all.atom$1"
  [ "$1" != 1 ] || cp /srv/feed/all.atom1 /srv/feed/all.atom
}
