#!/usr/bin/env bash
# Plays ssh, and ssh-keyscan, for a box whose home is $BOX. The remote commands really run there, among the
# stand-ins of $BOX/bin. A file in $BOX sets the scene: "changed-key", "passphrase".
echo "$* $(env)" >> "$BOX/../calls"
case "$1" in
  -G) printf 'hostname box.test\nport 2222\n'; exit ;;
  -t) printf '# box.test\nh ssh-rsa UlNB\nh ecdsa-sha2-nistp256 RUNEU0E=\nh ssh-ed25519 RUQyNTUxOQ==\n'; exit ;;
esac
refuse() { echo "$1" >&2; exit 255; }
[ -e "$BOX/changed-key" ] && refuse $'REMOTE HOST IDENTIFICATION HAS CHANGED!\nHost key verification failed.'
grep -qsF '[box.test]:2222 ssh-ed25519 RUQyNTUxOQ==' "$BOX/../.ssh/known_hosts" || refuse 'Host key verification failed.'
if [ -e "$BOX/passphrase" ]; then
  [ -n "$BRELO_ASKPASS_FILE" ] && [ "$("$SSH_ASKPASS" 'Enter passphrase for key:')" = "$(cat "$BOX/passphrase")" ] ||
    refuse 'Permission denied (publickey).'
fi
command="${*: -1}"
HOME="$BOX" PATH="$BOX/bin:$PATH" eval "exec bash -c ${command#bash -lc }"
