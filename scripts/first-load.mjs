// What the first frame must not wait for. A module named here goes through `late`.
const TOO_HEAVY = {
  'the demo': /src\/renderer\/demo\//,
  'the terminal': /src\/renderer\/files\/terminal\/|node_modules\/@xterm\//,
  'the editor': /src\/renderer\/files\/viewer\/|node_modules\/@(codemirror|lezer)\//,
  'the highlighter': /node_modules\/refractor\//,
  'the QR encoder': /node_modules\/qrcode\//,
  'the chat': /src\/renderer\/chat\/chat-panel\./,
  "the dialogs' animations": /src\/renderer\/foundation\/kit\/(dialogs|toasts)\.tsx/,
  'the settings': /src\/renderer\/settings\/(?!setting-sections\.ts)/,
  'the routines': /src\/renderer\/routines\/(routines-root\.|pages\/|editor\/)/,
  "the CTO's pages": /src\/renderer\/cto\/(cto-panel\.|\w+\/)/,
  'the review': /src\/renderer\/header\/(review|artifacts)\/.*\.tsx/,
  onboarding: /src\/renderer\/onboarding\/(?!pair-links\.ts)/,
};

/** A plugin for the page's build, which fails when one of them is in the first script or in what that imports. */
export const firstLoadLimit = () => ({
  name: 'first-load-limit',
  generateBundle(_options, bundle) {
    const first = new Set(Object.values(bundle).filter(chunk => chunk.isEntry && chunk.name === 'index'));
    if (first.size === 0) this.error("The page's first script wasn't found.");
    for (const chunk of first) for (const name of chunk.imports) first.add(bundle[name]);
    const modules = [...first].flatMap(chunk => chunk.moduleIds).map(id => id.replaceAll('\\', '/'));
    const faults = Object.entries(TOO_HEAVY).flatMap(([what, pattern]) => {
      const found = modules.find(id => pattern.test(id));
      return found ? [`The first frame would wait for ${what}: ${found}`] : [];
    });
    if (faults.length > 0) this.error(faults.join('\n'));
  },
});
