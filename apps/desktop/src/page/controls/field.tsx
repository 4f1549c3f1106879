import { cloneElement, isValidElement, type ReactNode, useId } from 'react';

export interface FieldProps {
  readonly label: string;
  readonly hint?: string | undefined;
  /** Spans the full row of a form. */
  readonly wide?: boolean;
  /** One control. */
  readonly children: ReactNode;
}

export function Field({ label, hint, wide, children }: FieldProps) {
  const hintId = useId();
  const labelled = (control: ReactNode, isWide?: boolean) => (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is inside.
    <label className="field" data-wide={isWide || undefined}>
      <span>{label}</span>
      {control}
    </label>
  );
  if (!hint) return labelled(children, wide);
  return (
    <div className="field-group" data-wide={wide || undefined}>
      {labelled(describedBy(children, hintId))}
      <small id={hintId}>{hint}</small>
    </div>
  );
}

function describedBy(control: ReactNode, id: string): ReactNode {
  if (!isValidElement<{ 'aria-describedby'?: string }>(control)) return control;
  return control.props['aria-describedby'] ? control : cloneElement(control, { 'aria-describedby': id });
}
