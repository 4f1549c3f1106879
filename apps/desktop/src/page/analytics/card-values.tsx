import { groupThousands } from '@marwinto/shared/money';
import { Fragment } from 'react';
import { Sheet } from '../controls/index.ts';
import styles from './values.module.css';

type Fields = Readonly<Record<string, unknown>>;

/** Parts of the cards that need no label, because their values speak for themselves. */
const UNNAMED = new Set([
  'summary',
  'footnote',
  'metrics',
  'groups',
  'series',
  'items',
  'details',
  'label',
  'value',
  'title',
  'subtitle',
  'metric',
  'trailing',
  'billNo',
  'billDate',
  'partnerName',
]);
const NAMES = new Map([
  ['recommendations', '建议'],
  ['caveats', '注意'],
]);
/** Fields that tell only a program something. */
const HIDDEN = new Set([
  'id',
  'kind',
  'mode',
  'variant',
  'tone',
  'color',
  'severity',
  'evidenceArtifactIds',
  'itemId',
  'status',
  'amountLabel',
]);

/** Longer values are words, which take several lines. */
const LONGEST_FIGURE = 16;

/** The values of a card, whatever their shape is. */
export function CardValues({ value }: { readonly value: unknown }) {
  return (
    <div className={styles.values}>
      <Value value={value} />
    </div>
  );
}

function Value({ value, name }: { readonly value: unknown; readonly name?: string }) {
  if (value === null || value === undefined) return null;
  if (Array.isArray(value)) {
    return (
      <ul>
        {value.map((entry, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes.
          <li key={index}>
            <Value value={entry} />
          </li>
        ))}
      </ul>
    );
  }
  if (!isFields(value)) return textOf(value, name);
  const table = readTable(value);
  if (!table) return <Values fields={value} />;
  const { footnote, ...others } = table.others;
  return (
    <>
      <Values fields={others} />
      <Rows columns={table.columns} rows={table.rows} />
      <Values fields={{ footnote }} />
    </>
  );
}

/** Groups the thousands, except in years. */
function textOf(value: unknown, name = ''): string {
  const text = String(value ?? '');
  return typeof value === 'number' && !YEAR.test(name) ? groupThousands(text) : text;
}

const YEAR = /^(?:年份|year)$/i;

interface Table extends RowsProps {
  readonly others: Fields;
}

/** Records with named columns, or figures beside those of another time. */
function readTable(fields: Fields): Table | undefined {
  const { columns, rows, ...besideRows } = fields;
  if (isList(columns) && isList(rows)) return { columns, rows, others: besideRows };
  const { baselineLabel, currentLabel, metrics, ...others } = fields;
  if (!baselineLabel || !currentLabel || !isList(metrics)) return undefined;
  const compared = [
    { key: 'label', label: '' },
    { key: 'baseline', label: baselineLabel },
    { key: 'current', label: currentLabel },
    { key: 'deltaPercent', label: '变化' },
  ];
  return { columns: compared, rows: metrics, others };
}

function Values({ fields }: { readonly fields: Fields }) {
  const { amountLabel } = fields;
  return (
    <dl>
      {Object.entries(fields).map(([key, entry]) => {
        const name = key === 'amount' && amountLabel ? String(amountLabel) : (NAMES.get(key) ?? key);
        const own = HIDDEN.has(key) ? 'hidden' : UNNAMED.has(key) ? 'unnamed' : undefined;
        return (
          <Fragment key={key}>
            <dt data-own={own}>{name}</dt>
            <dd data-own={own} data-key={key}>
              <Value name={name} value={entry} />
            </dd>
          </Fragment>
        );
      })}
    </dl>
  );
}

interface RowsProps {
  readonly columns: readonly Fields[];
  readonly rows: readonly Fields[];
}

/** Each cell stands under the column that has its key, in whatever order a row names them. */
function Rows({ columns, rows }: RowsProps) {
  const filled = columns.map(({ key, label }) => {
    const texts = rows.map((row) => textOf(row[String(key)], String(label)));
    const kind = texts.some(({ length }) => length > LONGEST_FIGURE) ? 'text' : undefined;
    return { key: String(key), label: String(label), kind, texts };
  });
  return (
    <div className={styles.rows}>
      <Sheet>
        <thead>
          <tr>
            {filled.map(({ key, label, kind }) => (
              <th key={key} scope="col" data-kind={kind}>
                {label}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((_, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes.
            <tr key={index}>
              {filled.map(({ key, kind, texts }) => (
                <td key={key} data-kind={kind}>
                  {texts[index]}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </Sheet>
    </div>
  );
}

function isFields(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function isList(value: unknown): value is readonly Fields[] {
  return Array.isArray(value) && value.every(isFields);
}
