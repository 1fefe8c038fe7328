/**
 * Transcripts in one line. "u: say / a: read1 read2 think bash1!" is a question and a reply of two reads, a
 * thought and a failed command. Messages are called m1, m2 and so on, parts as they are written; a part without
 * a number gets one. A tool call ends with "!" when it failed and with "~" while it runs.
 */
import type { Message, Part, ToolPart } from '../../src/shared/transcript.ts';

const PARTS: Record<string, object> = {
  say: { type: 'text', text: 'Prose.' },
  blank: { type: 'text', text: ' \n' },
  hidden: { type: 'text', text: 'For the agent.', synthetic: true },
  job: { type: 'text', text: '[background job "Audit" finished]' },
  think: { type: 'reasoning', text: 'Hm.' },
  pause: { type: 'reasoning', text: '\n' },
  file: { type: 'file', mime: 'text/plain', url: 'file:///home/dev/a.txt' },
  patch: { type: 'patch', files: ['/home/dev/a.ts'] },
  step: { type: 'step-start' },
  result: { type: 'background-result', text: 'Found nothing.' },
  novelty: { type: 'from-a-newer-box' },
};

const STATUS: Record<string, ToolPart['state']['status']> = { '!': 'error', '~': 'running' };

export function transcript(line: string): Message[] {
  let unnumbered = 0;
  const part = (token: string, messageID: string): Part => {
    const [, name = '', number, mark = ''] = /^([a-z_]+)(\d*)([!~]?)$/.exec(token) ?? [];
    const id = name + (number || `#${++unnumbered}`);
    const status = STATUS[mark] ?? 'completed';
    const fields = PARTS[name] ?? { type: 'tool', tool: name, state: { status } };
    return { id, messageID, ...fields } as Part;
  };
  return line.split(' / ').map((message, index) => {
    const [role, ...tokens] = message.split(/[: ]+/);
    const id = `m${index + 1}`;
    return {
      info: { id, sessionID: 's', role: role === 'u' ? 'user' : 'assistant', time: { created: index } },
      parts: tokens.filter(Boolean).map(token => part(token, id)),
    };
  });
}
