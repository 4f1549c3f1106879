import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { run, runPowerShell } from './run.ts';

/** Small texts, each in an encrypted file of its own. */
export interface SecretStore {
  /** The text, or nothing when there is none that this user's key opens. */
  read(name: string): string | undefined;
  write(name: string, text: string): void;
  clear(name: string): void;
}

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** Fails when no key can be read or kept: then nothing can be stored safely. */
export async function openSecrets(directory: string): Promise<SecretStore> {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const key = await (process.platform === 'win32'
    ? windowsKey(join(directory, 'key.dpapi'))
    : desktopKey(join(directory, 'key')));
  const fileOf = (name: string): string => join(directory, `${encodeURIComponent(name)}.secret`);
  return {
    read(name) {
      try {
        return decrypt(key, name, readFileSync(fileOf(name)));
      } catch {
        return undefined;
      }
    },
    write: (name, text) => writeWhole(fileOf(name), encrypt(key, name, text)),
    clear: (name) => rmSync(fileOf(name), { force: true }),
  };
}

/** Windows encrypts the key for the account, so that only its owner's programs can open it. */
async function windowsKey(file: string): Promise<Buffer> {
  if (existsSync(file)) {
    const key = await convertForAccount('Unprotect', readFileSync(file));
    if (key.length === KEY_BYTES) return key;
  }
  const key = randomBytes(KEY_BYTES);
  writeWhole(file, await convertForAccount('Protect', key));
  return key;
}

/**
 * Nothing comes back of what another account has encrypted. Any other failure is passed on: a new key in place
 * of one that can't be opened just now would make every secret unreadable.
 */
async function convertForAccount(operation: 'Protect' | 'Unprotect', bytes: Buffer): Promise<Buffer> {
  const text = await runPowerShell(
    `Add-Type -AssemblyName System.Security
    $bytes = [Convert]::FromBase64String($data)
    try {
      [Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${operation}($bytes, $null, 'CurrentUser'))
    } catch [Security.Cryptography.CryptographicException] {
      if ('${operation}' -eq 'Protect') { throw }
    }`,
    bytes.toString('base64'),
  );
  return Buffer.from(text, 'base64');
}

/** The desktop's keyring keeps the key, or else a file: once there is one, it holds, whatever the keyring says. */
async function desktopKey(file: string): Promise<Buffer> {
  const kept = existsSync(file) ? readFileSync(file) : await askKeyring('lookup', file);
  if (kept?.length === KEY_BYTES) return kept;
  const key = randomBytes(KEY_BYTES);
  if (!(await askKeyring('store', file, key))) writeWhole(file, key);
  return key;
}

/** Nothing comes back where no keyring is installed, or the user leaves it locked. */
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

function writeWhole(file: string, bytes: Buffer): void {
  writeFileSync(`${file}.tmp`, bytes, { mode: 0o600, flush: true });
  renameSync(`${file}.tmp`, file);
}
