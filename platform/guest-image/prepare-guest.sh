# Runs once inside the new root, as its root, after the packages and our own files are in place.
set -eu

groupadd --gid 10001 quorlin
useradd --uid 10001 --gid quorlin --create-home --shell /bin/bash quorlin
install -d -o quorlin -g quorlin /workspace /state /cache
install -d /grants /opt/quorlin/app-sync

# The guest trusts the authorities that it was given, no more and no fewer. Given none, it keeps Debian's.
if [ -n "$(ls /usr/local/share/ca-certificates)" ]; then
  sed -i 's/^[^#!]/!&/' /etc/ca-certificates.conf
fi
update-ca-certificates --fresh >/dev/null

# npm and yarn read the first file, pnpm only the second.
mkdir -p /usr/local/etc
for file in /usr/local/etc/npmrc /usr/local/lib/node_modules/pnpm/dist/pnpmrc; do
  echo 'cafile=/etc/ssl/certs/ca-certificates.crt' >"$file"
done

# A login shell would forget where the app's own commands are.
sed -i '/^if \[ "$(id -u)" -eq 0 \]/,/^export PATH/d' /etc/profile

# Apps get more packages from where the image's own came from, so that they fit each other.
keyring=/usr/share/keyrings/debian-archive-keyring.gpg
awk -v keyring="$keyring" '$1 == "deb" {
  printf "Types: deb\nURIs: %s\nSuites: %s\nComponents: %s\nSigned-By: %s\n\n", $2, $3, $4, keyring
}' /etc/apt/sources.list >/etc/apt/sources.list.d/quorlin-snapshot.sources
grep -q '^URIs: http' /etc/apt/sources.list.d/quorlin-snapshot.sources
rm /etc/apt/sources.list

# Unpacked, apt's lists and caches take 160 MB: more than a small /tmp holds, and every system snapshot would carry them.
cat >/etc/apt/apt.conf.d/50quorlin-small <<'END'
Acquire::GzipIndexes "true";
Acquire::Languages "none";
Dir::Cache::srcpkgcache "";
APT::Keep-Downloaded-Packages "false";
DPkg::Post-Invoke { "rm -f /var/cache/apt/*.bin /var/lib/apt/lists/*_dists_*"; };
END

# Nothing of the computer that built the image stays in it.
echo quorlin >/etc/hostname
printf '127.0.0.1 localhost quorlin\n::1 localhost\n' >/etc/hosts
install -m 644 /dev/null /etc/resolv.conf
rm -f /etc/dpkg/dpkg.cfg.d/99mmdebstrap /etc/apt/apt.conf.d/99mmdebstrap

# Folders stay: some packages fail to install when a manual page's folder is missing.
find /usr/share/man /usr/share/info /usr/share/locale -type f -delete
find /usr/share/doc ! -name copyright -type f -delete
rm -f /var/log/*.log /var/log/apt/*
