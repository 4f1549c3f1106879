import { createHash } from 'node:crypto';
import { appendFile, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '@marwinto/desktop-host/replace-file';

/** Identifies a draft by its user, shop and form. */
export interface DraftOwner {
  readonly tenantId: string;
  readonly userId: string;
  readonly shopId: string;
  readonly form: string;
}

/** Keeps unsubmitted forms in files, so that they outlive the program. A stored one is there after a power cut too. */
export class DraftFiles {
  private readonly directory: string;
  private lastWrite: Promise<void> = Promise.resolve();

  constructor(directory: string) {
    this.directory = directory;
  }

  /** Empty when there is no draft, or it can't be read. */
  async read(owner: DraftOwner): Promise<string> {
    await this.lastWrite.catch(() => undefined);
    return await readFile(this.fileOf(owner), 'utf8').catch(() => '');
  }

  /**
   * Replaces the stored draft, or appends to it when `isContinued`. An empty text removes it. Texts are stored in the
   * order in which they came.
   */
  keep(owner: DraftOwner, text: string, isContinued = false): Promise<void> {
    const file = this.fileOf(owner);
    const store = () => {
      if (isContinued) return appendFile(file, text, { mode: 0o600, flush: true });
      return text ? this.replace(file, text) : rm(file, { force: true });
    };
    this.lastWrite = this.lastWrite.catch(() => undefined).then(store);
    return this.lastWrite;
  }

  private async replace(file: string, text: string): Promise<void> {
    await mkdir(this.directory, { recursive: true, mode: 0o700 });
    await writeFile(`${file}.tmp`, text, { mode: 0o600, flush: true });
    replaceFile(`${file}.tmp`, file);
  }

  private fileOf({ tenantId, userId, shopId, form }: DraftOwner): string {
    const name = createHash('sha256').update(JSON.stringify([tenantId, userId, shopId, form]));
    return join(this.directory, `${name.digest('hex')}.json`);
  }
}
