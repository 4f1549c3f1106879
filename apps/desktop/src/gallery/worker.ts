import { creationTime, Database, model, Storage, sortBy, take, text } from '@marwinto/object-store';
import { serveCatalog } from '../worker/catalog-worker.ts';

class Note extends model('notes', { text: text.trimmed, created_at: creationTime.indexed }) {}

serveCatalog(async () => {
  const storage = new Storage({ file: 'notes.db', schema: { version: 1, tables: [Note.table] } });
  const database = new Database(storage, [Note]);
  const notes = database.collection(Note);

  function prepareChanges(action?: { readonly kind: string; readonly text?: unknown }): readonly Note[] {
    if (action?.kind === 'clear')
      return notes
        .query()
        .models()
        .map((note) => note.prepareDestroyPermanently());
    if (action?.kind !== 'write') return [];
    const note = notes.prepareCreate((created) => {
      created.text = String(action.text);
    });
    return [note];
  }

  return {
    async run(_scope, _keyword, action) {
      await database.write(() => database.batch(prepareChanges(action)));
      return { receipt: notes.query(sortBy('created_at', 'desc'), take(5)).rows() };
    },
    close: async () => undefined,
  };
});
