import { expect, test } from 'vitest';
import { parseManifest } from './manifest.ts';

const HEAD = 'name: build\ndescription: Builds it\n';
const input = (fields: string) => `${HEAD}inputs:\n  - {id: a, description: A, ${fields}}\n`;
const step = (fields: string) => `${HEAD}steps:\n  - {run: make, ${fields}}\n`;
const DURATION = 'must match ^\\d+(s|m)$ (e.g. 5s, 30m)';
const CONDITION = 'if: must be inputs.<id> or inputs.<id> == <token> or inputs.<id> != <token>';

test.each<[string, string, string[]]>([
  ['nothing', '', [': manifest must be a mapping']],
  ['a list', '- name: build', [': manifest must be a mapping']],
  [
    'neither name nor description',
    'host: box',
    ['name: name is required', 'description: description is required'],
  ],
  [
    'unknown keys, in their order',
    `${HEAD}zeta: 1\n10: 2\nalpha: 3`,
    ['zeta: unknown key "zeta"', '10: unknown key "10"', 'alpha: unknown key "alpha"'],
  ],
  [
    'a capital in the name',
    'name: My-Plugin\ndescription: x',
    ['name: name: must match ^[a-z0-9][a-z0-9-]{0,62}$'],
  ],
  [
    '64 characters of name',
    `name: ${'a'.repeat(64)}\ndescription: x`,
    ['name: name: must match ^[a-z0-9][a-z0-9-]{0,62}$'],
  ],
  ['63 characters of name', `name: ${'a'.repeat(63)}\ndescription: x`, []],
  ['a blank description', 'name: a\ndescription: "  "', ['description: description is required']],
  [
    'a foreign host',
    `${HEAD}host: linux`,
    ['host: host: must be one of desktop, box (legacy "mac" means desktop)'],
  ],
  ['a foreign shell', `${HEAD}shell: zsh`, ['shell: shell: must be one of sh, powershell']],
  [
    'keys without values',
    `${HEAD}inputs:\nenv:\ntimeout:\nsteps:\nhost:`,
    [
      'inputs: inputs must be an array',
      'env: env must be a mapping',
      `timeout: ${DURATION}`,
      'steps: steps must be an array',
    ],
  ],
  ['no steps in the list', `${HEAD}steps: []`, ['steps: steps: at least one step is required']],

  ['an input that is text', `${HEAD}inputs: [a]`, ['inputs[0]: input must be a mapping']],
  [
    'an empty input',
    `${HEAD}inputs: [{}]`,
    [
      'inputs[0].id: id is required',
      'inputs[0].description: description is required',
      'inputs[0].type: type: must be one of string, number, boolean, enum',
    ],
  ],
  [
    'two inputs of one id',
    `${HEAD}inputs:\n- &a {id: repo, description: x, type: string}\n- *a`,
    ['inputs[1].id: duplicate input id "repo"'],
  ],
  [
    'a default outside the values',
    input('type: enum, values: [a, b], default: c'),
    ['inputs[0].default: default: must be one of [a, b]'],
  ],
  ['an enum without values', input('type: enum'), ['inputs[0].values: values is required for type:enum']],
  [
    'an enum of numbers',
    input('type: enum, values: [1]'),
    ['inputs[0].values: values must be an array of strings'],
  ],
  [
    'values of a text',
    input('type: string, values: [a]'),
    ['inputs[0].values: values is only allowed for type:enum'],
  ],
  ['a quoted number', input('type: number, default: "5"'), ['inputs[0].default: default: expected number']],
  [
    'an infinite number',
    input('type: number, default: .inf'),
    ['inputs[0].default: default: expected number'],
  ],
  [
    'yes, which is text',
    input('type: boolean, default: yes'),
    ['inputs[0].default: default: expected boolean'],
  ],
  ['a date, which is text', input('type: string, default: 2026-01-31'), []],
  [
    'a timeout on an input',
    input('type: string, timeout: 5s'),
    ['inputs[0].timeout: timeout is not allowed on inputs'],
  ],

  [
    'reserved and numeric env',
    `${HEAD}env: {BRELO_JOB_ID: x, A: 1}`,
    ['env.BRELO_JOB_ID: env.BRELO_JOB_ID is reserved', 'env.A: env values must be strings'],
  ],
  [
    'reserved env of a step',
    step('env: {BRELO_PLUGIN: x}'),
    ['steps[0].env.BRELO_PLUGIN: env.BRELO_PLUGIN is reserved'],
  ],
  ['30m', `${HEAD}timeout: 30m`, []],
  ['31m', `${HEAD}timeout: 31m`, ['timeout: must be ≤ 30m']],
  ['1801s in a step', step('timeout: 1801s'), ['steps[0].timeout: must be ≤ 30m']],
  ['0s', `${HEAD}timeout: 0s`, ['timeout: must be > 0']],
  ['5M', `${HEAD}timeout: 5M`, [`timeout: ${DURATION}`]],
  ['a bare 5', `${HEAD}timeout: 5`, [`timeout: ${DURATION}`]],

  [
    'a step without script',
    `${HEAD}steps: [{run: " ", shell: bash, else: x}, make]`,
    [
      'steps[0].else: unknown key "else"',
      'steps[0].run: run is required',
      'steps[0].shell: shell: must be one of sh, powershell',
      'steps[1]: step must be a mapping',
    ],
  ],
  [
    'wrong kinds in a step',
    step('cwd: 1, name: 2, continue_on_error: yes'),
    [
      'steps[0].cwd: cwd must be a string',
      'steps[0].name: name must be a string',
      'steps[0].continue_on_error: continue_on_error must be a boolean',
    ],
  ],
  ['a condition without spaces', step('if: inputs.flag==true'), [`steps[0].if: ${CONDITION}`]],
  ['a condition with a tail', step('if: "inputs.flag "'), [`steps[0].if: ${CONDITION}`]],
  ['a condition that is no text', step('if: true'), ['steps[0].if: if must be a string']],
  ['a good condition', step('if: inputs.flag == true'), []],
])('%s', (_, yaml, errors) => {
  const parsed = parseManifest(yaml);
  expect(parsed.ok ? [] : parsed.errors.map(({ path, message }) => `${path}: ${message}`)).toEqual(errors);
});

test.each(['a: b: c', 'a: *nowhere', 'a: 1\na: 2', '{'])('%j is no YAML', yaml => {
  expect(parseManifest(yaml)).toEqual({
    ok: false,
    errors: [{ path: '', message: expect.stringMatching(/^yaml parse: ./) }],
  });
});

test('a manifest is read with its defaults', () => {
  const yaml = `
name: deploy
description: Ships it
host: mac
timeout: 2m
inputs:
  - {id: target, description: Where, type: enum, values: [test, live], default: test, hint: ignored}
  - {id: dryRun, description: Only pretend, type: boolean}
env: {REGION: eu}
steps:
  - run: ./ship
    env: {VERBOSE: "1"}
`;
  expect(parseManifest(yaml)).toEqual({
    ok: true,
    manifest: {
      name: 'deploy',
      description: 'Ships it',
      host: 'desktop',
      timeoutMs: 120_000,
      inputs: [
        { id: 'target', description: 'Where', type: 'enum', values: ['test', 'live'], default: 'test' },
        { id: 'dryRun', description: 'Only pretend', type: 'boolean' },
      ],
      env: { REGION: 'eu' },
      steps: [{ run: './ship', env: { VERBOSE: '1' } }],
    },
  });
});
