#!/bin/sh
# No registry is at hand, so the images that the host script uses are made of this machine's and Debian's programs.
# $1: the folder of Debian's; $2: where the images go; $3: Node's folder
set -e
programs=$1 images=$2 node=$3
libraries=usr/lib/$(uname -m)-linux-gnu
export LD_LIBRARY_PATH="$programs/$libraries"

# Programs and libraries, with the libraries that they need.
add() {
  for file; do
    mkdir -p "$root/$libraries" "$root/lib64"
    ldd "$file" | sed -n 's/.*=> \(\/[^ ]*\).*/\1/p' | while read -r library; do cp -nL "$library" "$root/$libraries"; done
    cp -nL /lib64/ld-* "$root/lib64"
  done
}
found() { [ -e "$programs/$1" ] && echo "$programs/$1" || echo "/$1"; }
begin() {
  root=$images/$1
  mkdir -p "$root/usr/bin" "$root/etc" "$root/tmp"
  chmod 1777 "$root/tmp"
  ln -s usr/bin usr/lib "$root"
  printf 'root:x:0:0::/root:/bin/sh\npostgres:x:70:70::/tmp:/bin/sh\n' >"$root/etc/passwd"
  printf 'root:x:0:\npostgres:x:70:\n' >"$root/etc/group"
  busybox=$(found usr/bin/busybox)
  cp "$busybox" "$root/usr/bin"
  for applet in $("$busybox" --list); do ln -s busybox "$root/usr/bin/$applet" 2>/dev/null || true; done
}
programs() {
  for name; do
    add "$(found "usr/bin/$name")"
    cp -L "$(found "usr/bin/$name")" "$root/usr/bin"
  done
}
finish() {
  tar -c -C "$images/$1" . >"$images/$1.tar"
  rm -r "${images:?}/$1"
}

begin node
add "$node/bin/node"
cp "$node/bin/node" "$root/usr/bin"
mkdir -p "$root/usr/lib/node_modules"
cp -r "$node/lib/node_modules/npm" "$root/usr/lib/node_modules"
ln -s ../lib/node_modules/npm/bin/npm-cli.js "$root/usr/bin/npm"
finish node

begin caddy
programs caddy
finish caddy

begin python
add /usr/bin/python3 /usr/lib/python3.*/lib-dynload/*.so
cp -L /usr/bin/python3 "$root/usr/bin/python3"
ln -sf python3 "$root/usr/bin/python"
cp -r /usr/lib/python3.* "$root/usr/lib"
rm -f "$root"/usr/lib/python3.*/EXTERNALLY-MANAGED
mkdir -p "$root/usr/lib/python3/dist-packages"
for package in pip setuptools pkg_resources wheel; do
  cp -r "$(found "usr/lib/python3/dist-packages/$package")" "$root/usr/lib/python3/dist-packages"
done
printf '#!/bin/sh\nexec python3 -m pip "$@"\n' >"$root/usr/bin/pip"
chmod 755 "$root/usr/bin/pip"
finish python

begin redis
programs redis-server redis-cli
finish redis

begin postgres
for version in "$programs"/usr/lib/postgresql/* /usr/lib/postgresql/*; do [ ! -d "$version/bin" ] || break; done
base=${version%/usr/lib/postgresql/*} number=${version##*/}
add "$version"/bin/postgres "$version"/bin/psql "$version"/bin/initdb "$version"/lib/*.so
mkdir -p "$root/usr/lib/postgresql" "$root/usr/share/postgresql"
cp -r "$version" "$root/usr/lib/postgresql"
cp -r "$base/usr/share/postgresql/$number" "$root/usr/share/postgresql"
for program in "$version"/bin/*; do ln -sf "../lib/postgresql/$number/bin/${program##*/}" "$root/usr/bin"; done
cat >"$root/usr/bin/begin" <<'END'
#!/bin/sh
set -e
data=/var/lib/postgresql/data
chown postgres "$data"
chmod 700 "$data"
if [ ! -e "$data/PG_VERSION" ]; then
  printf %s "$POSTGRES_PASSWORD" >/tmp/password
  chown postgres /tmp/password
  su postgres -c "initdb -D $data -U $POSTGRES_USER --pwfile=/tmp/password --auth-host=scram-sha-256 --no-locale -E UTF8"
  echo 'host all all all scram-sha-256' >>"$data/pg_hba.conf"
  echo "CREATE DATABASE $POSTGRES_DB" | su postgres -c "postgres --single -D $data postgres"
fi
exec su postgres -c "exec postgres -D $data -h '*' -k /tmp"
END
chmod 755 "$root/usr/bin/begin"
finish postgres
