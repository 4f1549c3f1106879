import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { run, runPowerShell } from './run.ts';

/** Small texts, each in an encrypted file of its own. */
export interface SecretStore {
  /** The text, or nothing when there is none that this user's key opens. */
  read(name: string): string | undefined;
  write(name: string, text: string): void;
  clear(name: string): void;
}

/** Keeps the key that the files are encrypted with. */
interface KeyKeeper {
  read(): Promise<Buffer | undefined>;
  write(key: Buffer): Promise<void>;
}

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** Fails when no key can be read or kept: then nothing can be stored safely. */
export async function openSecrets(directory: string): Promise<SecretStore> {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const key = await obtainKey(keepersFor(process.platform, directory));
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

/** The first keeper that has a key gives it; without one, a new key goes to the first that takes it. */
async function obtainKey(keepers: readonly KeyKeeper[]): Promise<Buffer> {
  for (const keeper of keepers) {
    const key = await keeper.read().catch(() => undefined);
    if (key?.length === KEY_BYTES) return key;
  }
  const key = randomBytes(KEY_BYTES);
  let reason: unknown;
  for (const keeper of keepers) {
    try {
      await keeper.write(key);
      return key;
    } catch (error) {
      reason = error;
    }
  }
  throw new Error('No key can be kept for secrets', { cause: reason });
}

function keepersFor(platform: string, directory: string): readonly KeyKeeper[] {
  if (platform === 'win32') return [windowsAccount(join(directory, 'key.dpapi'))];
  return [secretService(directory), keyFile(join(directory, 'key'))];
}

/** Windows encrypts the key for the account, so that only its owner's programs can open it. */
function windowsAccount(file: string): KeyKeeper {
  const convert = async (operation: 'Protect' | 'Unprotect', bytes: Buffer): Promise<Buffer> => {
    const text = await runPowerShell(
      `Add-Type -AssemblyName System.Security
      $bytes = [Convert]::FromBase64String($data)
      [Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${operation}($bytes, $null, 'CurrentUser'))`,
      bytes.toString('base64'),
    );
    return Buffer.from(text, 'base64');
  };
  return {
    read: async () => await convert('Unprotect', readFileSync(file)),
    write: async (key) => writeWhole(file, await convert('Protect', key)),
  };
}

/** The desktop's keyring, where one is installed and unlocked. */
function secretService(directory: string): KeyKeeper {
  const attributes = ['directory', directory];
  const options = { timeoutMs: 5000 };
  return {
    async read() {
      return Buffer.from(await run('secret-tool', ['lookup', ...attributes], options), 'base64');
    },
    async write(key) {
      const args = ['store', `--label=${directory}`, ...attributes];
      await run('secret-tool', args, { ...options, input: key.toString('base64') });
    },
  };
}

function keyFile(file: string): KeyKeeper {
  return {
    read: async () => readFileSync(file),
    write: async (key) => writeWhole(file, key),
  };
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
  writeFileSync(`${file}.tmp`, bytes, { mode: 0o600 });
  renameSync(`${file}.tmp`, file);
}
