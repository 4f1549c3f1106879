import { type RefObject, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import styles from './field-hint.module.css';

export interface FieldHintProps {
  readonly field: RefObject<HTMLInputElement | null>;
  /** Why the field can't pass on what it holds. As long as it says so, nothing is ended or submitted. */
  readonly problem: string;
  /** The hint on what may be typed. */
  readonly children?: string;
}

/** Stands below a field: what is wrong with it, or what belongs into it. */
export function FieldHint({ field, problem, children }: FieldHintProps) {
  const hint = useRef<HTMLParagraphElement>(null);
  useLayoutEffect(() => {
    if (field.current) hint.current?.showPopover({ source: field.current });
  }, [field]);
  useLayoutEffect(() => {
    const { current } = field;
    current?.setCustomValidity(problem);
    return () => current?.setCustomValidity('');
  }, [field, problem]);
  return createPortal(
    <p ref={hint} popover="manual" className={styles.fieldHint} role={problem ? 'alert' : undefined}>
      {problem || children}
    </p>,
    document.body,
  );
}
