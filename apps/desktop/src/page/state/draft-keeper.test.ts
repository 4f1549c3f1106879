import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Store } from '../store.ts';
import { DraftKeeper, readDraft } from './draft-keeper.ts';

interface Bill {
  readonly remark: string;
  readonly lines: readonly { readonly code: string }[];
}

const EMPTY: Bill = { remark: '', lines: [] };
const [SHIRT, BELT, SOCKS] = [{ code: '衬衫' }, { code: '腰带' }, { code: '袜子' }] as const;

/** A form, and the file that it is written into. */
function openForm() {
  const store = new Store<Bill>(EMPTY);
  const file = { text: '', sent: [] as string[], isFull: false };
  const form = {
    get draft(): Bill | null {
      const { remark, lines } = store.get();
      return remark || lines.length > 0 ? { remark, lines } : null;
    },
    subscribe: store.subscribe,
  };
  const keeper = new DraftKeeper<Bill>(form, async (text, isContinued) => {
    file.sent.push(text);
    if (file.isFull) throw new Error('full');
    file.text = isContinued ? file.text + text : text;
  });
  return { keeper, file, type: (bill: Partial<Bill>) => store.set(bill), kept: () => readDraft(file.text) };
}

describe('a form that is kept', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('is written down at once, then as fast as somebody types, and gone when it is empty', async () => {
    const { keeper, file, type, kept } = openForm();
    const stop = keeper.start();
    type({ remark: '1' });
    await vi.advanceTimersByTimeAsync(0);
    expect(kept()).toEqual({ remark: '1', lines: [] });
    type({ remark: '12' });
    type({ remark: '123' });
    await vi.advanceTimersByTimeAsync(150);
    expect(kept()).toEqual({ remark: '123', lines: [] });
    expect(file.sent).toHaveLength(2);
    type(EMPTY);
    expect(file.text).toBe('');
    type({ remark: 'next' });
    stop();
    expect(kept()).toEqual({ remark: 'next', lines: [] });
  });

  it('sends only the lines that are new, wherever the others go', async () => {
    const { keeper, file, type, kept } = openForm();
    for (const lines of [
      [SHIRT, BELT],
      [SOCKS, SHIRT, BELT],
      [BELT, SOCKS],
      [BELT, { code: '袜子二' }],
    ]) {
      type({ lines });
      await keeper.flush();
      expect(kept()).toEqual({ remark: '', lines });
    }
    expect(file.sent.map((text) => text.match(/衬衫|腰带|袜子/g)?.length ?? 0)).toEqual([2, 1, 0, 1]);
    // A power cut has damaged the last entry.
    file.text = file.text.slice(0, -5);
    expect(kept()).toEqual({ remark: '', lines: [BELT, SOCKS] });
  });

  it('keeps nobody waiting for a disk that refuses, and is whole again afterwards', async () => {
    const { keeper, file, type, kept } = openForm();
    type({ lines: [SHIRT] });
    await keeper.flush();
    file.isFull = true;
    type({ lines: [BELT, SHIRT] });
    const lost = keeper.flush();
    file.isFull = false;
    type({ lines: [SOCKS, BELT, SHIRT] });
    await Promise.all([lost, keeper.flush()]);
    // The entry that refers to the lost one isn't used.
    expect(kept()).toEqual({ remark: '', lines: [SHIRT] });
    await keeper.flush();
    expect(kept()).toEqual({ remark: '', lines: [SOCKS, BELT, SHIRT] });
  });
});

it.each(['', '{', 'null', '{"format":0,"entry":0,"lines":[]}'])('nothing is read from %j', (text) => {
  expect(readDraft(text)).toBeNull();
});
