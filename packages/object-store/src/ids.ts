import { randomUUID } from 'node:crypto';

let generator: () => string = randomUUID;

/** Sets how the ids of new rows are made, for the whole process. */
export function setIdGenerator(next: () => string): void {
  generator = next;
}

export function generateId(): string {
  // randomUUID answers a chain of small pieces of some 480 bytes; trimming it makes one short text of them.
  return generator().trim();
}
