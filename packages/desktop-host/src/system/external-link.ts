import { spawn } from 'node:child_process';

const OPENERS: Readonly<Record<string, readonly [program: string, ...args: string[]]>> = {
  darwin: ['open'],
  linux: ['xdg-open'],
  win32: ['rundll32.exe', 'url.dll,FileProtocolHandler'],
};

/** Some openers turn into the browser and end only with it, so one that still runs after this time has done its job. */
const LONG_ENOUGH_MS = 3000;

/** Opens an address in the user's own browser; fails when the system has none or refuses. */
export async function openExternal(url: string): Promise<void> {
  const [program, ...args] = OPENERS[process.platform] ?? [];
  if (program === undefined) throw new Error(`No way is known to open a link on ${process.platform}`);
  await new Promise<void>((resolve, reject) => {
    const opener = spawn(program, [...args, new URL(url).href], { detached: true, stdio: 'ignore' });
    opener.unref();
    const timer = setTimeout(resolve, LONG_ENOUGH_MS);
    opener.once('error', reject);
    opener.once('exit', (code) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else reject(new Error(`${program} ended with ${code}`));
    });
  });
}
