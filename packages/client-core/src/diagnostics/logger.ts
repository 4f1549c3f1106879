import { recordSessionDiagnostic } from './session-diagnostics.ts';

type Log = (message: string, details?: unknown) => void;

export interface Logger {
  readonly debug: Log;
  readonly info: Log;
  readonly warn: Log;
  readonly error: Log;
}

/** Records that something was logged, not what: messages and details may hold the data of a shop's customers. */
export function createLogger(module: string): Logger {
  const logAs =
    (level: keyof Logger): Log =>
    () =>
      recordSessionDiagnostic(`${module}.${level}`);
  return { debug: logAs('debug'), info: logAs('info'), warn: logAs('warn'), error: logAs('error') };
}
