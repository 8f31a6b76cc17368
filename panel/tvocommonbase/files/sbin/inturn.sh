# shellcheck shell=sh
# For programs that the panel starts as a customer's long task, in a queue of his own. They source this file.
#
# await_turn NAME COUNT: from now until this program ends it is one of COUNT at most that run under that name; the
# others wait in the order in which they came. As no customer has two of them, one whose work never ends holds up
# nobody else. `turn` is then a number from 1 to COUNT that no other has.
await_turn() {
  exec 8>"var/$1.turn"
  flock 8
  turn=0
  while turn=$((turn % $2 + 1)) && exec 9>"var/$1.turn$turn" && ! flock -n 9; do
    [ $turn -lt "$2" ] || sleep 1
  done
  exec 8>&-
}
