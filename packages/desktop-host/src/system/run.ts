import { spawn } from 'node:child_process';

/** Runs one of the system's own programs and answers with what it prints; its complaint becomes the error. */
export function run(
  program: string,
  args: readonly string[],
  { input = '', timeoutMs = 30_000 }: { readonly input?: string | Buffer; readonly timeoutMs?: number } = {},
): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      env: { ...process.env, LC_ALL: 'C.UTF-8' },
      // `spawn`'s own time limit would keep this process alive for that long when the program isn't installed.
      signal: AbortSignal.timeout(timeoutMs),
      windowsHide: true,
    });
    const output: Buffer[] = [];
    const complaint: Buffer[] = [];
    child.stdout.on('data', (chunk: Buffer) => output.push(chunk));
    child.stderr.on('data', (chunk: Buffer) => complaint.push(chunk));
    child.once('error', reject);
    child.once('close', (code) => {
      if (code === 0) resolve(Buffer.concat(output).toString());
      else reject(new Error(Buffer.concat(complaint).toString().trim() || `${program} ended with ${code}`));
    });
    // A program that ends without reading its input has told why by its exit code.
    child.stdin.on('error', () => undefined);
    child.stdin.end(input);
  });
}
