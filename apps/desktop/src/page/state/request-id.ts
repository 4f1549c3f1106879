import { CUT_OFF } from '@marwinto/shared/errors';

/** The id under which a form is submitted: a repeat of the same content finds the bill that it has made already. */
export class FormRequestId {
  private id = createRequestId();

  get current(): string {
    return this.id;
  }

  /** Takes over the id under which the form was submitted, or would have been. */
  resume(id: string): void {
    this.id = id;
  }

  rotate(): string {
    this.id = createRequestId();
    return this.id;
  }
}

export function createRequestId(): string {
  return crypto.randomUUID();
}

/** Whether the answer was lost. The same request then tells what became of the first one. */
export function isCutOff(cause: unknown): boolean {
  return cause instanceof Error && cause.message.includes(CUT_OFF);
}
