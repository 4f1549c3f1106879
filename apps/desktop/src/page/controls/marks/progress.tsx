import styles from './progress.module.css';

export interface ProgressProps {
  readonly label: string;
  /** The finished share from 0 to 1; absent where only that the work goes on is known. */
  readonly share?: number | undefined;
}

export function Progress({ label, share }: ProgressProps) {
  return <progress className={styles.progress} aria-label={label} value={share} />;
}
