/*
 * Feeds AiActionStreamParser with lines of a streamed answer and compares the events and warnings
 * of each batch. A table covers what single events are accepted as, and the later tests cover cuts
 * in the text, its end and the switch for measured quantities.
 */
import { describe, expect, it } from 'vitest';
import { AiActionStreamParser } from './ai-stream.ts';

const card = { kind: 'card', cardType: 'decision', cardId: 'c', title: '选', payload: null };
const agent = {
  kind: 'screen_agent',
  protocolVersion: 8,
  screenId: 'sales',
  snapshotId: 's',
  steps: [],
  groupRefsByStep: [],
  pending: [],
};
const action = (value: unknown) => ({ type: 'action', action: value });
const resolve = (quantity: number) => ({
  type: 'sales_resolve_input',
  input: { lines: [{ itemId: '1', keyword: 'A', quantity }] },
});

describe('the stream of an answer', () => {
  // Each row holds what is sent and the event expected from it, with undefined for a refusal. A
  // card with an undefined payload loses that key in JSON.stringify and is refused, whereas null
  // is accepted.
  it.each<[sent: unknown, event: unknown]>([
    [
      { type: 'text_delta', delta: '' },
      { type: 'text_delta', delta: '' },
    ],
    [{ type: 'text_delta', delta: 1 }, undefined],
    [
      { type: 'error', message: '忙' },
      { type: 'error', message: '忙' },
    ],
    [{ type: 'done', more: 1 }, { type: 'done' }],
    [{ type: 'other' }, undefined],
    [[{ type: 'done' }], undefined],
    [5, undefined],
    [
      action({ kind: 'navigate', screen: 'Sales', params: [1] }),
      action({ kind: 'navigate', screen: 'Sales' }),
    ],
    [action(card), action({ ...card, interactionMode: 'blocking' })],
    [action({ ...card, payload: undefined }), undefined],
    [action(agent), action(agent)],
    [action({ ...agent, protocolVersion: 7 }), undefined],
    [resolve(2), resolve(2)],
    [resolve(2.5), undefined],
  ])('%j', (sent, event) => {
    expect(new AiActionStreamParser().pushChunk(`data: ${JSON.stringify(sent)}\n`)).toEqual({
      events: event ? [event] : [],
      warnings: event ? [] : ['invalid_event'],
    });
  });

  it('is read line by line, however it is cut', () => {
    const parser = new AiActionStreamParser();
    // The three ignored lines are the comment, the event line and the upper-case DATA. The bare
    // `data:` yields nothing, not even a warning, and the last line is broken JSON.
    const text =
      'data: {"type":"text_delta","delta":"今天"}\r\n\r\n: ping\nevent: x\nDATA: {}\ndata:\ndata: {\n';
    const batches = [...text].map((char) => parser.pushChunk(char));
    expect(batches.flatMap(({ events }) => events)).toEqual([{ type: 'text_delta', delta: '今天' }]);
    expect(batches.flatMap(({ warnings }) => warnings)).toEqual([
      'non_data_line_ignored',
      'non_data_line_ignored',
      'non_data_line_ignored',
      'invalid_event',
    ]);
  });

  it('drops an unfinished last line', () => {
    const parser = new AiActionStreamParser();
    parser.pushChunk('data: {"type":"done"}');
    expect(parser.flush()).toEqual({ events: [], warnings: ['incomplete_sse_line'] });
    // A rest of mere white space is not an unfinished line. It also shows that the first flush
    // left nothing behind.
    parser.pushChunk(' ');
    expect(parser.flush()).toEqual({ events: [], warnings: [] });
  });

  it('takes measured quantities when it is told to', () => {
    const line = `data: ${JSON.stringify(resolve(2.5))}\n`;
    // The same quantity of 2.5 is refused in the table above, where the parser is made without the
    // flag.
    expect(new AiActionStreamParser(true).pushChunk(line).events).toEqual([resolve(2.5)]);
  });
});
