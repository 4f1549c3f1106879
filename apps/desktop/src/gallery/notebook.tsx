import { type FormEvent, useState } from 'react';
import {
  Button,
  cleanErrorMessage,
  confirmClear,
  Field,
  Notice,
  Panel,
  RecordList,
  RecordRow,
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

  async function run(action: { readonly kind: string; readonly text?: string }): Promise<void> {
    setError('');
    try {
      setNotes((await desktop.request('notes', action)) as readonly Note[]);
      setText('');
    } catch (cause) {
      setError(cleanErrorMessage(cause, '操作未完成，请重试'));
    }
  }

  function write(event: FormEvent): void {
    event.preventDefault();
    void run({ kind: 'write', text });
  }

  const clearButton = (
    <Button
      size="sm"
      confirmation={confirmClear('全部记录', '清空后无法恢复。')}
      onClick={() => run({ kind: 'clear' })}
    >
      清空记录
    </Button>
  );

  return (
    <Panel label="本机数据" title="本机数据" accent="inventory" actions={clearButton}>
      <form className="gallery-stack" onSubmit={write}>
        <Field label="记一笔">
          <input value={text} onChange={(event) => setText(event.target.value)} />
        </Field>
        <Notice tone="error">{error}</Notice>
        <Button type="submit">写入</Button>
      </form>
      <RecordList label="已写入" empty="还没有记录">
        {notes.map((note) => (
          <RecordRow key={note.id}>{note.text}</RecordRow>
        ))}
      </RecordList>
    </Panel>
  );
}
