/*
 * Checks how an alias or a custom host turns into command arguments and a label.
 */
import { expect, test } from 'vitest';
import {
  isEmptySshTarget,
  type SshTarget,
  sshTargetDestination,
  sshTargetExtraArgs,
  sshTargetLabel,
} from './ssh-target.ts';

test.each<[SshTarget, string, string]>([
  [' build ', 'build', ' build '],
  [{ kind: 'custom', host: 'h' }, 'h', 'h'],
  [{ kind: 'custom', host: 'h', port: 2222, user: 'u' }, '-p 2222 u@h', 'u@h:2222'],
  [{ kind: 'custom', host: 'h', identityFile: '~/.ssh/key' }, '-i ~/.ssh/key h', 'h'],
])('%j is reached by "%s" and called "%s"', (target, command, label) => {
  // The alias is trimmed for the command but not for its label. A port shows in both, a key file
  // only in the command.
  expect([...sshTargetExtraArgs(target), sshTargetDestination(target)].join(' ')).toBe(command);
  expect(sshTargetLabel(target)).toBe(label);
});

// A bare number is no host either: only a string with visible characters counts.
test.each([' ', { kind: 'custom', host: ' ' }, {}, null, undefined, 22])('%j names no host', target =>
  expect(isEmptySshTarget(target)).toBe(true),
);
