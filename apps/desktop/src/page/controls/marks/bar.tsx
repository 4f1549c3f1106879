import styles from './bar.module.css';

/** A bar beside its figure in a table: its part, from 0 to 1, of the largest one. */
export function Bar({ share }: { readonly share: number }) {
  const width = `${(Math.min(1, Math.max(0, share)) * 100).toFixed(1)}%`;
  return (
    <svg className={styles.bar} aria-hidden="true" focusable="false">
      <rect width={width} height="100%" rx="2" />
    </svg>
  );
}
