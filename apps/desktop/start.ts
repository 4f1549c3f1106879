import { parseArgs } from 'node:util';

const USAGE = `npm start -- [options]

  --empty              begins with an empty shop in place of the demo, in a new folder
  --server ADDRESS     works with another business server than its own
  --directory FOLDER   keeps everything there: a second till on this machine needs a folder of its own
  --gallery            opens the common controls in all their states`;

const values = readOptions();

// The migration probe needs neither a display nor a page.
if (values['probe-version'] === undefined) {
  if (!hasDisplay()) fail('There is no display here: the application opens on a desktop.');
  await bringBrowser();
}

try {
  await import(values.gallery ? './src/gallery/shell.ts' : './src/shell/main.ts');
} catch (error) {
  // A plain error has a sentence for the user who starts the application. Any other is a fault of the program.
  if (!(error instanceof Error) || error.name !== 'Error') throw error;
  fail(error.message);
}

/** Refuses unknown options, because one of them may have been meant to name the server that the sales go to. */
function readOptions() {
  try {
    return parseArgs({
      options: {
        empty: { type: 'boolean' },
        server: { type: 'string' },
        directory: { type: 'string' },
        gallery: { type: 'boolean' },
        'probe-version': { type: 'string' },
      },
    }).values;
  } catch {
    return fail(USAGE);
  }
}

function hasDisplay(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

async function bringBrowser(): Promise<void> {
  const { findBrowser } = await import('@marwinto/desktop-host');
  if (findBrowser()) return;
  const { prepareBrowser } = await import('../../scripts/prepare-browser.ts');
  prepareBrowser();
}

function fail(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}
