import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeWhole } from './replace-file.ts';
import { run } from './run.ts';

/** Small texts, each in an encrypted file of its own. */
export interface SecretStore {
  /** The text, or nothing when there is none that this user's key opens. */
  read(name: string): string | undefined;
  write(name: string, text: string): void;
  clear(name: string): void;
}

const ENDING = '.secret';
const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** Fails when no key can be read or kept: then nothing can be stored safely. */
export async function openSecrets(directory: string): Promise<SecretStore> {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const fileOf = (name: string): string => join(directory, `${encodeURIComponent(name)}${ENDING}`);
  const read = (name: string, key: Buffer): string | undefined => {
    try {
      return decrypt(key, name, readFileSync(fileOf(name)));
    } catch {
      return undefined;
    }
  };
  const opensAll = (key: Buffer): boolean =>
    readdirSync(directory)
      .filter((file) => file.endsWith(ENDING))
      .every((file) => read(decodeURIComponent(file.slice(0, -ENDING.length)), key) !== undefined);

  const keys = await (process.platform === 'win32'
    ? windowsKey(join(directory, 'key.dpapi')).then((key) => [key] as const)
    : desktopKeys(join(directory, 'key'), opensAll));
  return {
    read: (name) => keys.map((key) => read(name, key)).find((text) => text !== undefined),
    write: (name, text) => writeWhole(fileOf(name), encrypt(keys[0], name, text)),
    clear: (name) => rmSync(fileOf(name), { force: true }),
  };
}

/** Windows encrypts the key for the account, so that only its owner's programs can open it. */
async function windowsKey(file: string): Promise<Buffer> {
  const { openForAccount, protectForAccount } = await import('../windows/account-encryption.ts');
  if (existsSync(file)) {
    const key = openForAccount(readFileSync(file));
    if (key?.length === KEY_BYTES) return key;
  }
  const key = randomBytes(KEY_BYTES);
  writeWhole(file, protectForAccount(key));
  return key;
}

/**
 * The desktop's keyring keeps the key, or else a file. A start with a locked keyring leaves a file too, and then either
 * key may have encrypted what is here. The keyring is asked only when it must be, since it may ask for a password.
 */
async function desktopKeys(
  file: string,
  opensAll: (key: Buffer) => boolean,
): Promise<readonly [Buffer, ...Buffer[]]> {
  const filed = existsSync(file) ? readFileSync(file) : undefined;
  const ownKey = filed?.length === KEY_BYTES ? [filed] : [];
  if (ownKey[0] && opensAll(ownKey[0])) return [ownKey[0]];
  const kept = await askKeyring('lookup', file);
  if (kept?.length === KEY_BYTES) return [kept, ...ownKey];
  if (ownKey[0]) return [ownKey[0]];
  const key = randomBytes(KEY_BYTES);
  // Existing secrets may be encrypted with a key in a locked keyring, so the new key must not replace that one.
  if (!opensAll(key) || !(await askKeyring('store', file, key))) writeWhole(file, key);
  return [key];
}

/** Undefined when no keyring is installed or the user leaves it locked. */
async function askKeyring(
  command: 'lookup' | 'store',
  file: string,
  key?: Buffer,
): Promise<Buffer | undefined> {
  const label = command === 'store' ? [`--label=${file}`] : [];
  try {
    const answer = await run('secret-tool', [command, ...label, 'file', file], {
      input: key?.toString('base64') ?? '',
      // The user may have to type the keyring's password.
      timeoutMs: 60_000,
    });
    return Buffer.from(answer, 'base64');
  } catch {
    return undefined;
  }
}

function encrypt(key: Buffer, name: string, text: string): Buffer {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv('aes-256-gcm', key, iv, { authTagLength: TAG_BYTES }).setAAD(
    Buffer.from(name),
  );
  const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([iv, cipher.getAuthTag(), content]);
}

function decrypt(key: Buffer, name: string, bytes: Buffer): string {
  const content = IV_BYTES + TAG_BYTES;
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, IV_BYTES), {
    authTagLength: TAG_BYTES,
  });
  decipher.setAAD(Buffer.from(name)).setAuthTag(bytes.subarray(IV_BYTES, content));
  return Buffer.concat([decipher.update(bytes.subarray(content)), decipher.final()]).toString('utf8');
}
