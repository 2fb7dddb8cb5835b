#!/bin/sh
# release: @RELEASE@
# Quorlin in one file: this script, then tar archives packed with zstd. They are unpacked once, into the cache.
set -eu

fail() {
  # The dialog may stay open for long; another start must not wait for it.
  exec 8<&-
  printf '%s\n' "$1" >&2
  if [ ! -t 2 ] && [ -n "${DISPLAY-}${WAYLAND_DISPLAY-}" ]; then
    show "$1" >/dev/null 2>&1 || :
  fi
  exit 1
}

# GNOME has the first of these programs, KDE the second, and every desktop under X the third.
show() {
  title='Quorlin could not start'
  if command -v zenity; then
    zenity --error --no-markup --title="$title" --text="$1"
  elif command -v kdialog; then
    kdialog --title "$title" --error "$1"
  else
    # By itself it cuts off the end of a long command.
    xmessage -center -title "$title" -xrm '*message.wrap: word' \
      -xrm '*message.width: 700' -xrm '*message.height: 160' "$1"
  fi
}

missing_packages() (
@FIND_MISSING_PACKAGES@
)

require_packages() {
  names='' described=''
  while read -r name oldest _ && [ -n "$name" ]; do
    [ "$oldest" = - ] && oldest='' || oldest=" ($oldest or later)"
    names="$names $name" described="$described${described:+, }$name$oldest"
  done <<MISSING
$(missing_packages <<'PACKAGES'
@PACKAGES@
PACKAGES
)
MISSING
  [ -n "$described" ] || return 0
  command -v apt-get >/dev/null || fail @LACKING@" $described"
  fail @INSTALL@"$names"
}

require_guests() {
  # Where the application keeps its guests: a trial that passes there also counts for its window.
  data=${QUORLIN_DATA_DIR:-${QUORLIN_GLOBAL_ROOT:-${XDG_CONFIG_HOME:-$HOME/.config}/@NAME@}}
  home=$(readlink -m -- "$data")/runtime/microsandbox-home
  (umask 077 && mkdir -p "$home") || fail "Quorlin can't write to $home. The disk may be full or read-only, or the folder another account's."
  problem=$(MSB_HOME=$home "$own/sandbox/@SANDBOX@/bin/msb" doctor 2>&1 >/dev/null) ||
    fail @CANNOT_RUN_APPS@" $problem"
}

unpack() {
  part=$own.part
  rm -rf "$part" && mkdir "$part" || return
  # A pipeline has the status of its last command alone, so zstd leaves a mark of its success.
  { tail -n +@FIRST_PACKED_LINE@ "$APPIMAGE" | zstd -dcq && : >"$part/.intact"; } |
    tar -x --ignore-zeros --preserve-permissions --no-same-owner -C "$part" || return
  # The id is another's when an update has replaced the file since this script was read.
  [ -e "$part/.intact" ] && [ -e "$part/.id-@ID@" ] || return
  find "$part" -type f -exec sync {} + && mv "$part" "$own"
}

APPIMAGE=$(readlink -f -- "$0")
export APPIMAGE
case ${XDG_CACHE_HOME-} in
/*) versions=$XDG_CACHE_HOME ;;
*) versions=$HOME/.cache ;;
esac
versions=$versions/quorlin/unpacked/@NAME@
own=$versions/@ID@
[ -d "$versions" ] || mkdir -p "$versions" || fail "Quorlin can't write to $versions. The disk may be full or read-only, or the folder another account's."
[ -e "$own/.system-checked" ] || require_packages

# One start at a time unpacks and removes. A running version holds a shared lock on its folder, through descriptor 9.
exec 8<"$versions"
flock 8
if [ ! -d "$own" ] && ! unpack; then
  rm -rf "$own.part"
  fail "Quorlin could not be unpacked into $versions. The disk may be full, or the file damaged."
fi
exec 9<"$own"
flock --shared 9
for other in "$versions"/*; do
  if [ "$other" != "$own" ] && flock --nonblock "$other" true; then
    # Renamed first: half a version must never be found under its own name.
    mv -T "$other" "$other.old" && rm -rf "$other.old" || :
  fi
done
exec 8<&-

if [ ! -e "$own/.system-checked" ]; then
  require_guests
  : >"$own/.system-checked"
fi
[ -n "${DISPLAY-}${WAYLAND_DISPLAY-}" ] || fail @NO_DISPLAY@
exec "$own/node" "$own/host/main.mjs" "$@"
