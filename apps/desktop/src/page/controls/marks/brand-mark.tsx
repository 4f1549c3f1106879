import styles from './icon.module.css';

export interface BrandMarkProps {
  readonly size: number;
}

/** A mountain, 山, above a band of mist: together they make the character 岚. */
export function BrandMark({ size }: BrandMarkProps) {
  return (
    <svg
      className={styles.brandMark}
      width={size}
      height={size}
      viewBox="0 0 32 32"
      aria-hidden="true"
      focusable="false"
    >
      <rect className={styles.brandMarkGround} width="32" height="32" rx="8" />
      <path className={styles.brandMarkMountain} d="M7.5 12.5V20h17v-7.5M16 6.5V20" />
      <path className={styles.brandMarkMist} d="M11 25.5h10" />
    </svg>
  );
}
