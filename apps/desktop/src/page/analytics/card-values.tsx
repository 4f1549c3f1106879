import styles from './values.module.css';

/** Parts of the cards that the server knows. What they hold speaks for itself. */
const UNNAMED = new Set([
  ...['summary', 'footnote', 'metrics', 'groups', 'series', 'items', 'details', 'recommendations', 'caveats'],
  ...['label', 'value', 'baselineLabel', 'currentLabel', 'baseline', 'current', 'deltaPercent'],
  ...['title', 'subtitle', 'metric', 'trailing'],
  ...['billNo', 'billDate', 'partnerName', 'amountLabel', 'amount'],
]);
/** These tell only a program something. */
const HIDDEN = new Set(['id', 'kind', 'variant', 'tone', 'color', 'severity', 'evidenceArtifactIds']);

/** The values of a card, whatever their shape is. */
export function CardValues({ value }: { readonly value: unknown }) {
  return (
    <div className={styles.values}>
      <Value value={value} />
    </div>
  );
}

function Value({ value }: { readonly value: unknown }) {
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
  if (typeof value !== 'object') return String(value);
  return (
    <dl>
      {Object.entries(value).map(([key, entry]) => (
        <Entry key={key} name={key} value={entry} />
      ))}
    </dl>
  );
}

function Entry({ name, value }: { readonly name: string; readonly value: unknown }) {
  const own = HIDDEN.has(name) ? 'hidden' : UNNAMED.has(name) ? 'unnamed' : undefined;
  return (
    <>
      <dt data-own={own}>{name}</dt>
      <dd data-own={own} data-key={name}>
        <Value value={value} />
      </dd>
    </>
  );
}
