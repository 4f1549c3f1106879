import { join } from 'node:path';
import { run } from '../system/run.ts';

export interface PictureJob {
  readonly title: string;
  /** The system's default printer unless one is named. */
  readonly printer?: string | undefined;
  /** A file. */
  readonly picture: string;
  readonly width: number;
  readonly height: number;
  readonly dotsPerInch: number;
  /** The heights at which a sheet can end. */
  readonly breaks: readonly number[];
}

/** In a process of its own, because the printer's driver runs inside it: that may ask the user something, or crash. */
export async function printPicture(job: PictureJob): Promise<void> {
  const program = join(import.meta.dirname, 'print-picture.ts');
  await run(process.execPath, [program], { input: JSON.stringify(job) });
}
