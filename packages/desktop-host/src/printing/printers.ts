import { run } from '../system/run.ts';

export interface Printer {
  readonly name: string;
  readonly isDefault: boolean;
}

/** The printers that the system knows. */
export async function listPrinters(): Promise<readonly Printer[]> {
  return process.platform === 'win32' ? await listWindowsPrinters() : await listCupsPrinters();
}

async function listWindowsPrinters(): Promise<readonly Printer[]> {
  const { findDefaultQueue, listQueueNames } = await import('../windows/spooler.ts');
  const defaultName = findDefaultQueue();
  return listQueueNames().map((name) => ({ name, isDefault: name === defaultName }));
}

async function listCupsPrinters(): Promise<readonly Printer[]> {
  const [names, choice] = await Promise.all([run('lpstat', ['-e']), run('lpstat', ['-d'])]);
  const defaultName = /^system default destination: (.+)$/m.exec(choice)?.[1];
  return names
    .split('\n')
    .filter(Boolean)
    .map((name) => ({ name, isDefault: name === defaultName }));
}
