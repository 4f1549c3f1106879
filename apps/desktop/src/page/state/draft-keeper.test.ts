import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { DraftKeeper, readDraft } from './draft-keeper.ts';
import { Store } from './store.ts';

interface Note {
  readonly text: string;
}

/** A form of one field, and what was written down of it. */
function openForm(write: (text: string) => Promise<void> = async () => undefined) {
  const store = new Store<Note>({ text: '' });
  const written: (Note | null)[] = [];
  const form = {
    get draft(): Note | null {
      return store.get().text ? store.get() : null;
    },
    subscribe: store.subscribe,
  };
  const keeper = new DraftKeeper<Note>(form, (text) => {
    written.push(readDraft<Note>(text));
    return write(text);
  });
  return { keeper, written, type: (text: string) => store.set({ text }) };
}

describe('a form that is kept', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('is written down at once, then as fast as somebody types, and gone when it is empty', async () => {
    const { keeper, written, type } = openForm();
    const stop = keeper.start();
    type('1');
    await vi.advanceTimersByTimeAsync(0);
    expect(written).toEqual([{ text: '1' }]);
    type('12');
    type('123');
    await vi.advanceTimersByTimeAsync(150);
    expect(written.slice(1)).toEqual([{ text: '123' }]);
    type('');
    expect(written.slice(2)).toEqual([null]);
    type('next');
    stop();
    expect(written.slice(3)).toEqual([{ text: 'next' }]);
  });

  it('keeps nobody waiting for a disk that refuses, and tries again', async () => {
    const write = vi.fn().mockRejectedValueOnce(new Error('full')).mockResolvedValue(undefined);
    const { keeper, written, type } = openForm(write);
    type('1');
    await keeper.flush();
    await keeper.flush();
    await keeper.flush();
    expect(written).toEqual([{ text: '1' }, { text: '1' }]);
  });
});

it.each(['', '{', 'null', '{"format":0,"draft":{}}'])('nothing is read from %j', (text) => {
  expect(readDraft(text)).toBeNull();
});
