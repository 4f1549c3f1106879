import { variables } from '../variables.ts';
import styles from './paper.module.css';

/** Shows a ticket as the printer puts it on paper, character by character. */
export function Paper({ label, text }: { readonly label: string; readonly text: string }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a long ticket is scrolled by keyboard.
    <section className={styles.paper} tabIndex={0} aria-label={label}>
      <pre style={variables({ '--columns': countColumns(text) })}>
        {/* On paper the dividers of a grid take one column. */}
        {text.replaceAll(' | ', '|')}
      </pre>
    </section>
  );
}

/** A ticket's rules are as long as its paper is wide. */
function countColumns(text: string): number {
  const rules = text.match(/^(-+|=+)$/gm) ?? [];
  return Math.max(32, ...rules.map(({ length }) => length));
}
