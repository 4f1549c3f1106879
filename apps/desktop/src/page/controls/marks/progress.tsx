import styles from './progress.module.css';

export interface ProgressProps {
  readonly label: string;
  /** From 0 to 1; without it only that the work goes on is known. */
  readonly share?: number | undefined;
}

export function Progress({ label, share }: ProgressProps) {
  return <progress className={styles.progress} aria-label={label} value={share} />;
}
