# Reads lines of a package, the oldest version that works (or -), and the programs by which it is recognised.
# Prints the lines of those that are missing or too old. It finds its way with the shell alone.
PATH=$PATH:/usr/sbin:/sbin

is_new_enough() {
  [ "$2" = - ] && return
  version=$("$1" --version 2>/dev/null </dev/null) || return
  version=${version#"${version%%[0-9]*}"}
  major=${version%%.*} minor=${version#*.}
  minor=${minor%%[!0-9]*}
  [ "$major" -gt "${2%.*}" ] || { [ "$major" -eq "${2%.*}" ] && [ "$minor" -ge "${2#*.}" ]; }
}

is_there() {
  oldest=$1
  shift
  for program; do
    case $program in
    *.so.*)
      case $(ldconfig -p 2>/dev/null) in '' | *"$program"*) return ;; esac
      ;;
    *)
      if command -v "$program" >/dev/null; then
        is_new_enough "$program" "$oldest"
        return
      fi
      ;;
    esac
  done
  return 1
}

while read -r package oldest programs; do
  # shellcheck disable=SC2086 # Several words.
  is_there "$oldest" $programs || echo "$package $oldest $programs"
done
