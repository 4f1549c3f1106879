import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const ID = /^[0-9a-f-]{36}$/;

/** The id by which the server tells this installation from the user's other devices. It is made once. */
export function readDeviceId(directory: string): string {
  const file = join(directory, 'device-id');
  const stored = readIfThere(file);
  if (ID.test(stored)) return stored;
  const id = randomUUID();
  mkdirSync(directory, { recursive: true });
  writeFileSync(file, id);
  return id;
}

function readIfThere(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}
