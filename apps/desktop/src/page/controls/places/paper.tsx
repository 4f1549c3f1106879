import styles from './paper.module.css';

/** What the printer puts on paper, character by character. */
export function Paper({ label, text }: { readonly label: string; readonly text: string }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a long ticket is scrolled by keyboard.
    <section className={styles.paper} tabIndex={0} aria-label={label}>
      <pre>{text}</pre>
    </section>
  );
}
