import { cloneElement, isValidElement, type ReactNode, useId } from 'react';
import styles from './field.module.css';

export interface FieldProps {
  readonly label: string;
  readonly hint?: string | undefined;
  /** The problem with the content. */
  readonly error?: string | undefined;
  /** Spans the full row of a form. */
  readonly wide?: boolean;
  /** The part of a row that it takes: a sixth, a half or two thirds; a third without it. */
  readonly size?: 's' | 'm' | 'l';
  /** The control, exactly one. */
  readonly children: ReactNode;
}

/** The same for what names itself, such as a `<Choice>`. */
export function ChoiceField({ label, size, children }: Pick<FieldProps, 'label' | 'size' | 'children'>) {
  return (
    <div className={styles.field} data-size={size}>
      <span aria-hidden="true">{label}</span>
      {children}
    </div>
  );
}

interface ControlProps {
  readonly 'aria-describedby'?: string;
  readonly 'aria-invalid'?: boolean;
}

export function Field({ label, hint, error, wide, size, children }: FieldProps) {
  const hintId = useId();
  const place = { 'data-wide': wide || undefined, 'data-size': size };
  const control = withState(children, hint ? hintId : undefined, Boolean(error));
  const labelled = (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is inside.
    <label className={styles.field} {...(hint ? {} : place)}>
      <span>
        {label}
        {error && <em role="alert">{error}</em>}
      </span>
      {control}
    </label>
  );
  if (!hint) return labelled;
  return (
    <div className={styles.fieldGroup} {...place}>
      {labelled}
      {/* Hint and error both end the line of the label, and the error takes the hint's place. */}
      <small id={hintId} hidden={Boolean(error)}>
        {hint}
      </small>
    </div>
  );
}

function withState(control: ReactNode, hintId: string | undefined, isInvalid: boolean): ReactNode {
  if (!isValidElement<ControlProps>(control)) return control;
  return cloneElement(control, {
    'aria-describedby': control.props['aria-describedby'] ?? hintId,
    'aria-invalid': control.props['aria-invalid'] ?? (isInvalid || undefined),
  } as ControlProps);
}
