/** Runs the box's install script, and reads from its output how far it has come. */
import type { InstallStage } from '../../shared/installer.ts';
import type { ReleaseChannelConfig } from '../../shared/release-channels.ts';
import { inLoginShell, type Remote, streamRemote } from './ssh.ts';

export type InstallSource = Pick<ReleaseChannelConfig, 'id' | 'installShUrl' | 'releaseHost'>;

interface Sink {
  line(text: string): void;
  stage(stage: InstallStage): void;
}

/** In the stages' order. */
const LANDMARKS: [InstallStage, RegExp][] = [
  ['preflight', /^▸\s*Checking prerequisites/],
  ['download', /^▸\s*(Fetching manifest|Downloading release|Verifying tarball sha256)/],
  ['extract', /^▸\s*(Extracting to|Initialising git checkout)/],
  [
    'service',
    /^▸\s*(Installing systemd|Installing.*LaunchAgent|Waiting for opencode-serve)|^✓\s*opencode-serve is healthy/,
  ],
  ['pairing', /^▸\s*Pair(ing code| link):/],
  ['done', /^(Your box serves its own public hostname|Tailscale detected)/],
];

// biome-ignore lint/suspicious/noControlCharactersInRegex: a colour code begins with one.
const stripAnsi = (text: string): string => text.replace(/\x1b\[[\d;]*[A-Za-z]/g, '');

/** The script is fetched whole before it runs: piped, a failed download would pass for a finished install. */
const buildInstallCommand = ({ installShUrl, releaseHost, id }: InstallSource): string =>
  inLoginShell(
    `script=$(curl -fsSL ${installShUrl}) && printf "%s\\n" "$script" | ` +
      `BRELO_RELEASE_HOST=${releaseHost} BRELO_CHANNEL=${id} BRELO_NONINTERACTIVE=1 bash`,
  );

/** Takes output in whatever pieces it comes. The stage never moves back, and is told once for a piece. */
function linePump(sink: Sink): (chunk: string) => void {
  let unfinished = '';
  let reached = 0;
  return chunk => {
    const lines = (unfinished + chunk).split(/\r?\n/);
    unfinished = lines.pop() ?? '';
    const before = reached;
    for (const text of lines.map(stripAnsi).filter(Boolean)) {
      reached = Math.max(
        reached,
        LANDMARKS.findIndex(([, landmark]) => landmark.test(text)),
      );
      sink.line(text);
    }
    if (reached !== before) sink.stage(LANDMARKS[reached]![0]);
  };
}

export const runInstall = (remote: Remote, source: InstallSource, sink: Sink) =>
  streamRemote(remote, buildInstallCommand(source), linePump(sink));
