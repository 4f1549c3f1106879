/*
 * Serves the notebook's actions from a small database of their own. Each call turns its action
 * into prepared changes, writes them in one batch and then answers with the five newest notes.
 */
import { creationTime, Database, model, Storage, sortBy, take, text } from '@marwinto/object-store';
import { serveCatalog } from '../worker/catalog-worker.ts';

class Note extends model('notes', { text: text.trimmed, created_at: creationTime.indexed }) {}

interface NoteAction {
  readonly kind: 'read' | 'write' | 'clear';
  readonly text?: string;
}

serveCatalog(async () => {
  const storage = new Storage({ file: 'notes.db', schema: { version: 1, tables: [Note.table] } });
  const database = new Database(storage, [Note]);
  const notes = database.collection(Note);

  function prepareChanges({ kind, text }: NoteAction): readonly Note[] {
    if (kind === 'clear')
      return notes
        .query()
        .models()
        .map((note) => note.prepareDestroyPermanently());
    // Reading changes nothing: the batch is empty and only the answer matters.
    if (kind !== 'write') return [];
    const note = notes.prepareCreate((created) => {
      created.text = String(text);
    });
    return [note];
  }

  return {
    async run(_scope, { args: [note] }) {
      await database.write(() => database.batch(prepareChanges(note as NoteAction)));
      // Queried after the write, so a new note is already in the answer, and after clearing the
      // answer is empty.
      return { answer: notes.query(sortBy('created_at', 'desc'), take(5)).rows() };
    },
    close: async () => undefined,
  };
});
