#!/bin/sh
# Docker needs control groups that it may rule over. Starts a command in groups of its own, and removes them after it.
# $1: their name
name=$1
shift
for group in $CONTROLLERS; do mkdir "/sys/fs/cgroup/$group/$name" || exit; done
sh -c 'for group in $CONTROLLERS; do echo $$ >"/sys/fs/cgroup/$group/$0/cgroup.procs" || exit; done; exec "$@"' "$name" "$@"
status=$?
for group in $CONTROLLERS; do find "/sys/fs/cgroup/$group/$name" -depth -type d -exec rmdir {} +; done
exit $status
