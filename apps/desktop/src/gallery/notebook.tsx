/*
 * Sends what the user does to the 'notes' handler and shows the notes that come back. Writing and
 * clearing both go through `run`, which replaces the whole list with the answer, so the component
 * never adds or removes a note by itself.
 */
import { useState } from 'react';
import {
  Button,
  cleanErrorMessage,
  confirmClear,
  Field,
  FormPart,
  Notice,
  RecordList,
  RecordRow,
  Toolbar,
} from '../page/controls/index.ts';

interface Note {
  readonly id: string;
  readonly text: string;
}

/** Keeps notes in a database of its own, by way of all three processes. */
export function Notebook() {
  const [text, setText] = useState('');
  const [notes, setNotes] = useState<readonly Note[]>([]);
  const [error, setError] = useState('');

  // A failure ends as the text in `error`, so the form can drop the promise without leaving a
  // rejection unhandled.
  async function run(action: { readonly kind: string; readonly text?: string }): Promise<void> {
    setError('');
    try {
      setNotes((await desktop.request('notes', action)) as readonly Note[]);
      // Reached only after success: a note that failed to be written stays in the field for
      // another try.
      setText('');
    } catch (cause) {
      setError(cleanErrorMessage(cause, '操作未完成，请重试'));
    }
  }

  return (
    <>
      <FormPart title="记事" onSubmit={() => void run({ kind: 'write', text })}>
        <Field label="记一笔">
          <input value={text} onChange={(event) => setText(event.target.value)} />
        </Field>
        <Notice tone="error">{error}</Notice>
        <Toolbar>
          <Button type="submit">写入</Button>
          <Button
            variant="ghost"
            confirmation={confirmClear('全部记录', '清空后无法恢复。')}
            onClick={() => run({ kind: 'clear' })}
          >
            清空记录
          </Button>
        </Toolbar>
      </FormPart>
      <RecordList label="已写入" empty="还没有记录">
        {notes.map((note) => (
          <RecordRow key={note.id}>
            <b>{note.text}</b>
          </RecordRow>
        ))}
      </RecordList>
    </>
  );
}
