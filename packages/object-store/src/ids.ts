import { randomUUID } from 'node:crypto';

let generator: () => string = randomUuidInOrder;

/** Sets how the ids of new rows are made, for the whole process. */
export function setIdGenerator(next: () => string): void {
  generator = next;
}

export function generateId(): string {
  // randomUUID answers a chain of small pieces of some 480 bytes; trimming it makes one short text of them.
  return generator().trim();
}

/**
 * A random UUID whose first 48 bits are the time. The rows of a document lie side by side in every index of ids: the
 * disk gets a few pages, where wholly random ids would change one page of a large table for each row and index.
 */
function randomUuidInOrder(): string {
  const time = Date.now().toString(16).padStart(12, '0');
  return `${time.slice(0, 8)}-${time.slice(8)}${randomUUID().slice(13)}`;
}
