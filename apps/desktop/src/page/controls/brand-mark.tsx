export interface BrandMarkProps {
  readonly size: number;
}

/** A mountain, 山, above a band of mist: together they make the character 岚. */
export function BrandMark({ size }: BrandMarkProps) {
  return (
    <svg
      className="brand-mark"
      width={size}
      height={size}
      viewBox="0 0 32 32"
      aria-hidden="true"
      focusable="false"
    >
      <rect className="brand-mark-ground" width="32" height="32" rx="8" />
      <path className="brand-mark-mountain" d="M7.5 12.5V20h17v-7.5M16 6.5V20" />
      <path className="brand-mark-mist" d="M11 25.5h10" />
    </svg>
  );
}
