import { homedir } from 'node:os';
import { join } from 'node:path';

/** The folder where the system wants an application to keep what belongs to its user. */
export function dataDirectory(application: string): string {
  const { APPDATA, XDG_DATA_HOME } = process.env;
  if (process.platform === 'win32')
    return join(APPDATA || join(homedir(), 'AppData', 'Roaming'), application);
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', application);
  return join(XDG_DATA_HOME || join(homedir(), '.local', 'share'), application);
}
