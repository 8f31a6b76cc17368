#!/bin/sh
# Users' disk space is limited on the disk with their homes. Its administrator names the quotas among its options, since
# a mistake there keeps a server from starting; the rest is done here. Apply it again when they have ceased to work.
set -eu

home=$(sed -n 's/^path[[:space:]]\{1,\}DefaultHomeDir[[:space:]]\{1,\}//p' etc/panvera.conf 2>/dev/null | tail -n 1)
home=${home:-/var/www}
[ -d "$home" ] || install -d "$home" # the panel looks for its disk before there are users
disk=$(findmnt -no TARGET -T "$home")
kind=$(findmnt -no FSTYPE -T "$home" | tail -n 1)

if [ "$1" != on ]; then
  # What the panel can't change any more holds nobody back. It stands in the quotas' files for a later time.
  if [ "$kind" = xfs ]; then xfs_quota -x -c 'disable -ug' "$disk"; else quotaoff -ug "$disk"; fi >&2 || true
  exit
fi

has_quotas() {
  case $1 in
    *usrquota*grpquota* | *grpquota*usrquota* | *usrjquota*grpjquota* | *grpjquota*usrjquota*) ;;
    *) return 1 ;;
  esac
}

if [ "$kind" = xfs ] && ! command -v xfs_quota >/dev/null; then
  echo "The disk with $home has XFS. Install the package xfsprogs, and send this form again." >&2
  exit 1
fi
# With options that its disk doesn't know a server starts without it, or not at all.
case $kind in btrfs | zfs | bcachefs | overlay)
  echo "The disk with $home has $kind, which has no quotas for users. Leave this switched off." >&2
  exit 1
  ;;
esac
options=$(findmnt -no OPTIONS --mountpoint "$disk")
if ! has_quotas "$options"; then
  next=$(findmnt -sno OPTIONS --mountpoint "$disk") || true
  advice="Add usrquota,grpquota to the options of $disk in /etc/fstab"
  if [ "$kind:$disk" = xfs:/ ]; then # this one is mounted before that file can be read
    next=$(grep -s rootflags= /boot/grub/grub.cfg) || true
    advice="Add rootflags=usrquota,grpquota to GRUB_CMDLINE_LINUX in /etc/default/grub, run update-grub"
  fi
  if ! has_quotas "$next"; then
    echo "The disk with $home isn't mounted with quotas. $advice, and send this form again." >&2
    exit 1
  fi
  # XFS takes them up only when the server starts. The panel asks for that.
  if [ "$kind" = xfs ]; then echo xfsquota >var/needreboot; else mount -o remount "$disk"; fi
fi

if [ "$kind" = xfs ]; then
  echo "Option XfsQuota"
else
  state=$(LC_ALL=C quotaon -pug "$disk") || true
  case $state in *"is off"*) quotacheck -ugm "$disk" >&2 ;; esac # else the file system counts by itself
  case $state in *"is off"* | *accounting*) quotaon -ug "$disk" >&2 ;; esac
fi
echo "Option EnableQuota"
