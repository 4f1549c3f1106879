import { mkdirSync } from 'node:fs';

/** Lets this process leave a report in the folder when it crashes. Nothing is sent anywhere. */
export function keepCrashReports(directory: string): void {
  try {
    mkdirSync(directory, { recursive: true, mode: 0o700 });
  } catch {
    // A folder that can't be had costs the reports and nothing else.
    return;
  }
  const { report } = process;
  report.directory = directory;
  report.reportOnFatalError = true;
  report.reportOnUncaughtException = true;
  // The environment may hold secrets.
  report.excludeEnv = true;
}
