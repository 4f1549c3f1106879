export type DiagnosticFields = Readonly<Record<string, unknown>>;
export type DiagnosticSink = (event: string, fields: DiagnosticFields) => void;

let sink: DiagnosticSink | undefined;

/** Sets the only listener. Nothing may depend on what is recorded. */
export function setDiagnosticSink(next: DiagnosticSink | undefined): void {
  sink = next;
}

export function recordSessionDiagnostic(event: string, fields: DiagnosticFields = {}): void {
  try {
    sink?.(event, fields);
  } catch {
    // A stored sale must not look failed because its event could not be recorded.
  }
}

/** Records when the work starts and how it ends, under the names `event.started`, `.finished` and `.failed`. */
export async function measureSessionDiagnostic<Result>(
  event: string,
  fields: DiagnosticFields,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  recordSessionDiagnostic(`${event}.started`, fields);
  try {
    const result = await work();
    recordSessionDiagnostic(`${event}.finished`, fields);
    return result;
  } catch (error) {
    recordSessionDiagnostic(`${event}.failed`, fields);
    throw error;
  }
}
