/** A decision against the user's wish, in words that the user can read. */
export interface Refusal {
  readonly ok: false;
  readonly message: string;
}

export function refuse(message: string): Refusal {
  return { ok: false, message };
}
