#!/usr/bin/env bash
# s3.sh FOLDER [REGION]: an object storage with the S3 protocol that checks every signature. It runs until it is ended.
#
# It listens on port 8080 of loopback and is called s3.test; the test's /etc/hosts has the names, also "BUCKET.s3.test".
# The access key is "tester", its secret "testing". Needs the Debian packages
#   swift-proxy swift-account swift-container swift-object memcached
# and a mount name space of its own, for swift.conf has only one place.
set -eu
folder=$1 region=${2:-us-east-1}
mkdir -p "$folder/node/d1" "$folder/etc" /etc/swift /var/cache/swift
mount --bind "$folder/etc" /etc/swift
cd /etc/swift

printf '[swift-hash]\nswift_hash_path_suffix = a\nswift_hash_path_prefix = b\n[storage-policy:0]\nname = gold\ndefault = yes\n' >swift.conf
/usr/bin/python3 - <<'PY'
from swift.common.ring import RingBuilder
for port, part in enumerate(('object', 'container', 'account'), 6200):
    builder = RingBuilder(4, 1, 1)
    builder.add_dev(dict(region=1, zone=1, ip='127.0.0.1', port=port, device='d1', weight=1))
    builder.rebalance()
    builder.get_ring().save(part + '.ring.gz')
PY
port=6200
for part in object container account; do
  cat >$part-server.conf <<CONF
[DEFAULT]
bind_ip = 127.0.0.1
bind_port = $port
user = root
devices = $folder/node
mount_check = false
workers = 0
[pipeline:main]
pipeline = $part-server
[app:$part-server]
use = egg:swift#$part
CONF
  port=$((port + 1))
done

{
  printf '[DEFAULT]\nbind_ip = 127.0.0.1\nbind_port = 8080\nworkers = 2\nuser = root\n'
  printf '[pipeline:main]\npipeline = catch_errors gatekeeper healthcheck cache key s3api tempauth bulk slo dlo versioned_writes proxy-server\n'
  for filter in catch_errors gatekeeper healthcheck bulk slo dlo versioned_writes; do
    printf '[filter:%s]\nuse = egg:swift#%s\n' $filter $filter
  done
  printf '[filter:cache]\nuse = egg:swift#memcache\n[filter:key]\npaste.filter_factory = s3key:factory\n'
  printf '[filter:tempauth]\nuse = egg:swift#tempauth\nuser_test_tester = testing .admin\n'
  printf '[filter:s3api]\nuse = egg:swift#s3api\nstorage_domain = s3.test\nlocation = %s\n' "$region"
  printf '[app:proxy-server]\nuse = egg:swift#proxy\naccount_autocreate = true\n'
} >proxy-server.conf

# Its own access keys hold a colon, which real services' never do.
cat >s3key.py <<'PY'
def factory(conf, **local):
    def wrap(app):
        def call(env, start):
            env['HTTP_AUTHORIZATION'] = env.get('HTTP_AUTHORIZATION', '').replace('Credential=', 'Credential=test:')
            return app(env, start)
        return call
    return wrap
PY

export PYTHONPATH=/etc/swift
memcached -u root -l 127.0.0.1 &
for part in account container object proxy; do
  swift-$part-server $part-server.conf &
done
wait
