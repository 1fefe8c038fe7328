#!/usr/bin/env bash
# Plays ssh for a box whose home is $BOX. The remote commands really run there, among the stand-ins of $BOX/bin.
# A file in $BOX sets the scene: "changed-key", "passphrase".
echo "$* $(env)" >> "$BOX/../calls"
known="$BOX/../.ssh/known_hosts"
[ "$1" = -G ] && { echo "userknownhostsfile $known"; exit; }
refuse() { echo "$1" >&2; exit 255; }
# As ssh does it where the program was started from a terminal.
(exec < /dev/tty) 2>/dev/null && refuse 'Asking in the terminal'
[ -e "$BOX/changed-key" ] && refuse $'REMOTE HOST IDENTIFICATION HAS CHANGED!\nHost key verification failed.'
key='[box.test]:2222 ssh-ed25519 RUQyNTUxOQ=='
if [[ "$*" =~ StrictHostKeyChecking=accept-new.*UserKnownHostsFile=\"([^\"]+)\" ]]; then
  echo "$key" > "${BASH_REMATCH[1]}"
  refuse 'Permission denied (publickey).'
fi
grep -qsF "$key" "$known" || refuse 'Host key verification failed.'
if [ -e "$BOX/passphrase" ]; then
  [ "$("$SSH_ASKPASS" 'Enter passphrase for key:')" = "$(cat "$BOX/passphrase")" ] ||
    refuse 'Permission denied (publickey).'
fi
command="${*: -1}"
HOME="$BOX" PATH="$BOX/bin:$PATH" eval "exec bash -c ${command#bash -lc }"
