# A user at a virtual display, for scripts that work in the real window of a host. They set `work` to a folder.
#
# Nothing here waits for a time to pass. After each thing that the user does, he waits until the display and the
# program are at rest; what is so by then is the program's whole answer. He sees it from outside: the window's title,
# whether a dialog is open, what a field copies to the clipboard.

patience=120 # seconds, after which a state will not come any more
display_pid='' host_pid='' window=''

fail() {
  echo "line ${BASH_LINENO[-2]}: $1"
  [ -z "$host_pid" ] || echo "The title is \"$(title)\", and $(has_dialog && echo a || echo no) dialog is open."
  # A picture for whoever has ImageMagick.
  import -silent -window root failure.png 2>/dev/null && echo "The display: $PWD/failure.png"
  cat "$work/output" 2>/dev/null
  exit 1
} >&2

# Sleeps without a process of its own, which would take far longer on a busy machine.
exec {silence}<> <(:)
pause() { read -rt "$1" -u "$silence" || true; }

# await WHAT COMMAND...
await() {
  local end=$((SECONDS + patience))
  until "${@:2}"; do
    ((SECONDS < end)) || fail "Waited in vain: $1."
    pause 0.01
  done
}

# same WHAT FOUND EXPECTED
same() { [ "$2" = "$3" ] || fail "$1: expected"$'\n'"$3"$'\n'"but found"$'\n'"$2"; }

# ---- Display and program

# Starts a display with a French keyboard, whose keys do not repeat however late they are let go.
start_display() {
  rm -f "$work/display"
  Xvfb -displayfd 3 -screen 0 1280x900x24 -nolisten tcp -noreset -ardelay 60000 3>"$work/display" 2>/dev/null &
  display_pid=$!
  await "a display" test -s "$work/display"
  DISPLAY=:$(<"$work/display")
  export DISPLAY SDL_VIDEODRIVER=x11 LC_ALL=C.UTF-8 XDG_CONFIG_HOME=$work/config XDG_DATA_HOME=$work/data
  unset WAYLAND_DISPLAY XMODIFIERS ZQ_VIEWER ZQ_TRACE
  setxkbmap fr
  # What the system's libraries and drivers keep to the end is no leak of ours.
  printf 'leak:%s\n' libdbus-1.so libfontconfig.so psqlodbcw.so >"$work/foreign_leaks"
  export LSAN_OPTIONS=suppressions=$work/foreign_leaks:print_suppressions=0
  # Without an input method, SDL 2.26 reads a key's text up to a terminator that it has not written.
  echo interceptor_via_lib:libSDL2 >"$work/foreign_faults"
  export ASAN_OPTIONS=suppressions=$work/foreign_faults
}

end_display() {
  [ -z "$host_pid" ] || kill -KILL "$host_pid" 2>/dev/null || true
  [ -z "$display_pid" ] || kill "$display_pid"
  wait 2>/dev/null
}

has_ended() { [ ! -e "/proc/$host_pid/fd/1" ]; }

find_window() {
  ! has_ended || fail "The program has ended."
  window=$(xdotool search --onlyvisible --pid "$host_pid")
}

# start COMMAND...
start() {
  "$@" >"$work/output" 2>&1 &
  host_pid=$!
  await "a window" find_window
  xdotool windowfocus --sync "$window"
  rest
}

expect_end() {
  local code=0
  await "the program's end" has_ended
  wait "$host_pid" || code=$?
  host_pid=''
  same "The exit code" "$code" 0
  same "The program's output" "$(<"$work/output")" ""
}

# Whether the display and all threads of the program sleep. Leaves in `sleeps` how often the threads have.
all_sleep() {
  local file status=''
  sleeps=''
  [[ $(<"/proc/$display_pid/status") = *'S (sleeping)'* ]] || return
  for file in "/proc/$host_pid"/task/*/status; do
    read -rd '' status <"$file" || true
    [[ $status = *'S (sleeping)'* ]] || return
    sleeps+=${status#*voluntary_ctxt_switches}
  done
} 2>/dev/null

# A thread that hands on a key wakes the next one before it sleeps. So if all sleep, and have not stirred between two looks,
# nothing is on its way. The looks are further apart than the frames of the window.
is_at_rest() {
  local sleeps first
  has_ended || { all_sleep && first=$sleeps && pause 0.03 && all_sleep && [ "$sleeps" = "$first" ]; }
}

rest() { await "the program's rest" is_at_rest; }

# ---- Hands. xdotool pauses between keys: without that, SDL takes a key that comes again as repeating.

# Presses keys. Function keys go by their codes: newer keyboards have each of them with Alt, too, which xdotool would
# hold.
press() {
  local key keys=()
  for key; do
    [[ $key =~ ^(.*\+)?F([1-9])$ ]] && key=${BASH_REMATCH[1]}$((66 + BASH_REMATCH[2]))
    keys+=("$key")
  done
  xdotool key "${keys[@]}"
  rest
}

write() {
  xdotool type -- "$1"
  rest
}

# click X Y. The mouse then leaves, or a tool tip would come.
click() {
  xdotool mousemove --window "$window" "$1" "$2" click 1 mousemove 0 0
  rest
}

# ---- Eyes

title() { xdotool getwindowname "$window" 2>/dev/null; }

# The window refuses to become smaller than a dialog or a menu that is open in it.
has_dialog() { ! xprop -id "$window" WM_NORMAL_HINTS | grep -q 'minimum size: 160 by 80'; }
expect_dialog() { has_dialog || fail "$1"; }
expect_no_dialog() { ! has_dialog || fail "$1"; }

# expect_selected WHAT TEXT: what the user's field copies.
expect_selected() {
  printf '(nothing)' | xclip -selection clipboard >/dev/null 2>&1
  await "an empty clipboard" clipboard_holds '(nothing)'
  press ctrl+c
  same "$1" "$(clipboard)" "$2"
}
clipboard() { xclip -o -selection clipboard 2>/dev/null | sed 's/^ *//'; }
clipboard_holds() { [ "$(clipboard)" = "$1" ]; }
