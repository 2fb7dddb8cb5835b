# The first process of new network, mount and process namespaces.
# Arguments: the folder that becomes /tmp, the project's root, the public address, then the command to run.
set -eu
folder=$1 project=$2 address=$3
shift 3

ip link set lo up
ip address add "$address/32" dev lo
mount --bind "$folder/world/hosts" /etc/hosts
mount --bind "$folder/world/resolv.conf" /etc/resolv.conf

# No test may find an engine that is installed on this machine, or its settings and sign-ins.
for place in $(echo "$PATH" | tr : ' '); do
  for engine in "$place/claude" "$place/codex"; do
    if [ -f "$engine" ]; then mount --bind /dev/null "$engine"; fi
  done
done
home=$(getent passwd "$(id -u)" | cut -d : -f 6)
for place in "$home/.claude" "$home/.claude.json" "$home/.codex" /etc/claude-code /etc/codex; do
  if [ -d "$place" ]; then mount -t tmpfs empty "$place"; fi
  if [ -f "$place" ]; then mount --bind /dev/null "$place"; fi
done

# With a /tmp of its own, the world's displays can't take the sockets of the machine's.
case $project in
/tmp/*) mount --mkdir --rbind "$project" "$folder/${project#/tmp/}" ;;
esac
mount --rbind "$folder" /tmp

# No `exec`: the shell stays as pid 1 and reaps orphans. When it ends, the kernel ends every other process.
"$@"
exit
