#!/bin/sh
# apachectl.sh COMMAND: Debian's apachectl, except that the server is reloaded, restarted and stopped as the service
# that it is. By itself apachectl would start a stopped one where the system doesn't look after it.
set -eu

pidfile=/run/apache2/apache2.pid
runs() { kill -0 "$(cat $pidfile)"; } 2>/dev/null
stamp() { stat -c '%i %y' $pidfile 2>/dev/null || true; }

# A reload only sends a signal. The panel changes no file while this script runs, so it stays until Apache has read
# them all, and written its number anew.
reload() {
  runs || {
    echo "Apache is not running"
    return 1
  }
  before=$(stamp) began=$(date +%s)
  service apache2 reload

  # The command has read the configuration too, which tells how long that takes.
  now=$(date +%s)
  until=$((now + 2 * (now - began) + 10))
  while [ "$(stamp)" = "$before" ] && runs && [ "$(date +%s)" -le "$until" ]; do sleep 0.05; done
  runs
}

# While the web servers are being changed Apache is stopped and has no port. A reload that was still owed is for nobody.
case ${1-} in graceful | restart) runs || grep -qi '^[[:space:]]*Listen' /etc/apache2/ports.conf || exit 0 ;; esac

case ${1-} in
graceful) reload ;;
restart)
  if [ -d /run/systemd/system ]; then
    runs || systemctl -q is-enabled apache2 || exit 0 # an administrator has switched it off
    # systemd refuses a sixth start within ten seconds.
    systemctl reset-failed apache2
  fi
  exec service apache2 restart
  ;;
stop) exec service apache2 stop ;;
*) exec apachectl "$@" ;;
esac
