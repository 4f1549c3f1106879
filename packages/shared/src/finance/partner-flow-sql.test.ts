/*
 * Runs the generated conditions on a small SQLite table and compares the rows with those that
 * `selectPartnerFlowRows` takes from the same flows. The table is filled once and only read
 * afterwards, so the cases don't affect each other.
 */
import { DatabaseSync } from 'node:sqlite';
import { afterAll, describe, expect, it } from 'vitest';
import { buildPartnerFlowSelectionSql } from './partner-flow-sql.ts';
import { selectPartnerFlowRows } from './partner-period.ts';

const database = new DatabaseSync(':memory:');
afterAll(() => database.close());

/**
 * The first two are opening balances. The next two match only in type or only in number, and the
 * nulls check that a missing reference counts as an ordinary flow.
 */
const references = [
  ['opening_balance_correction', 'any'],
  ['adjustment', 'OPEN'],
  ['adjustment', 'other'],
  ['sales', 'OPEN'],
  [null, null],
] as const;
const flows = references.flatMap(([referenceType, referenceNo]) =>
  [null, 10, 20, 30].map((occurredAt) => ({ referenceType, referenceNo, occurredAt, amount: 1 })),
);
database.exec('CREATE TABLE flows (id, reference_type, reference_no, occurred_at)');
const insert = database.prepare('INSERT INTO flows VALUES (?, ?, ?, ?)');
// The id is the index in `flows`, which leads from a selected row back to its flow.
flows.forEach(({ referenceType, referenceNo, occurredAt }, id) => {
  insert.run(id, referenceType, referenceNo, occurredAt);
});

const at = (ms: number) => new Date(ms);

describe('the selection of partner flows in SQL', () => {
  // Where both cutoffs are given, both apply: before 30 and through 10 leaves dated flows up to
  // 10.
  it.each([
    { kind: 'initial' },
    { kind: 'period' },
    { kind: 'period', start: at(20) },
    { kind: 'period', start: at(10), end: at(20) },
    { kind: 'balance' },
    { kind: 'balance', before: at(20) },
    { kind: 'balance', before: at(30), through: at(10) },
  ] as const)('takes the flows of $kind as the rule in memory does', (selection) => {
    const condition = buildPartnerFlowSelectionSql('r', selection, 'sqlite');
    const selected = database.prepare(`SELECT id FROM flows r WHERE ${condition} ORDER BY id`).all();
    // Two empty results would agree and prove nothing.
    expect(selected.length).toBeGreaterThan(0);
    expect(selected.map(({ id }) => flows[Number(id)])).toEqual(selectPartnerFlowRows(flows, selection));
  });

  it('refuses a period that ends before it starts', () => {
    const selection = { kind: 'period', start: at(2), end: at(1) } as const;
    expect(() => buildPartnerFlowSelectionSql('r', selection, 'sqlite')).toThrow(
      'Business period starts after its end',
    );
  });
});
