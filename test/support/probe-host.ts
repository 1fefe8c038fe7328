/** The smallest host there can be: one window, and its life told on the output. */
import { join } from 'node:path';
import { createDesktopShell } from '../../src/desktop/index.ts';

const [pageFolder = ''] = process.argv.slice(2);
const shell = createDesktopShell({
  pageFolder,
  scriptFolder: join(import.meta.dirname, '..', 'host'),
  release: null,
  version: '0.0.0',
  env: process.env,
});
shell.configure({ userDataDir: 'probe', appName: 'Probe', appId: 'test.probe' });
// A later start ends here, after printing "second"; the first one's callback prints the last
// argument it was handed.
if (!(await shell.singleInstance(args => console.log('given', args.at(-1))))) {
  console.log('second');
  process.exit();
}
await shell.registerUrlScheme('probe');
// The shell's quit is awaited, because `process.exit` would cut short whatever it still has to do.
shell.onAllClosed(async () => {
  await shell.quit();
  process.exit();
});
await shell.start();
const window = await shell.openWindow({
  page: 'index.html',
  title: 'Probe',
  background: '#0B1020',
  width: 800,
  height: 600,
});
window.onLoaded(() => console.log('loaded'));
