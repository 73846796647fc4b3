#!/bin/sh
# Process 1 of a test server. Its whole disk is a layer in memory over this machine's, so nothing it does reaches this
# machine, and everything ends when the standard input closes.
# $1: an empty folder; $2: a folder with further programs, if any; $3: Docker's data, if any
set -e
read -r pid _ </proc/self/stat
mount --make-rprivate /
mount -t tmpfs tmpfs "$1"
cd "$1"
mkdir upper work disk
mount -t overlay overlay -o "lowerdir=/,upperdir=$1/upper,workdir=$1/work" disk
[ -z "$2" ] || cp -a "$2/." disk
cd disk
mount -t proc proc proc
mount --rbind /dev dev
for folder in run root tmp usr/local; do mount -t tmpfs tmpfs "$folder"; done
chmod 1777 tmp
mkdir -p run/before usr/local/bin
if [ -n "$3" ]; then
  mkdir -p var/lib/docker
  mount --bind "$3" var/lib/docker
fi
pivot_root . run/before
umount -l /run/before
touch /run/test-server
rmdir /run/before
chmod 700 /root
mount -t sysfs sysfs /sys
if [ -n "$CONTROLLERS" ]; then
  mount -t tmpfs tmpfs /sys/fs/cgroup
  for group in $CONTROLLERS; do
    mkdir "/sys/fs/cgroup/$group"
    mount -t cgroup -o "$group" cgroup "/sys/fs/cgroup/$group"
  done
fi
ip link set lo up
export PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin HOME=/root
echo "$pid"
exec 3<&0
cat <&3 >/dev/null &
wait $!
