export interface OfferedNamesProps {
  /** For the `list` of the fields that offer them. */
  readonly id: string;
  readonly names: readonly string[];
}

/** Names to choose from while one is typed; others may be typed as well. */
export function OfferedNames({ id, names }: OfferedNamesProps) {
  return (
    <datalist id={id}>
      {names.map((name) => (
        <option key={name} value={name} />
      ))}
    </datalist>
  );
}
