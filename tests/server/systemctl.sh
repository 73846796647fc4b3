#!/bin/sh
# All that the host script asks of it: "enable --now docker" and "restart docker".
if [ "$1" = restart ] && pid=$(cat /run/docker.pid); then
  kill "$pid"
  while [ -e "/proc/$pid" ]; do sleep 0.1; done
fi
docker info >/dev/null 2>&1 || setsid dockerd </dev/null >>/var/log/docker.log 2>&1 &
for _ in $(seq 100); do
  docker info >/dev/null 2>&1 && exit
  sleep 0.3
done
tail -n 20 /var/log/docker.log >&2
exit 1
