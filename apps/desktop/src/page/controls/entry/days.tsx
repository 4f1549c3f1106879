import { formatDate, isValidBusinessCalendarDay } from '@marwinto/shared/calendar';
import { type ComponentProps, type KeyboardEvent, type ReactNode, useState } from 'react';
import { isComposing } from './composing.ts';
import { readTypedDay } from './day-text.ts';
import styles from './days.module.css';

export interface DayInputProps
  extends Omit<ComponentProps<'input'>, 'value' | 'defaultValue' | 'onChange' | 'type'> {
  /** A day key such as 2026-03-01, or an empty text. */
  readonly value: string;
  readonly onChange: (day: string) => void;
}

/** A day as it is typed: the short forms are filled in when the field is left or Enter pressed. */
export function DayInput({ value, onChange, onBlur, onKeyDown, ...attributes }: DayInputProps) {
  const [draft, setDraft] = useState<string>();

  function take(): void {
    if (draft === undefined) return;
    const day = draft.trim() && readTypedDay(draft, formatDate(Date.now()));
    setDraft(undefined);
    if (day !== undefined && day !== value) onChange(day);
  }

  return (
    <input
      autoComplete="off"
      {...attributes}
      type="text"
      value={draft ?? value}
      onChange={(event) => {
        const text = event.target.value;
        setDraft(text);
        if (text === '' || isValidBusinessCalendarDay(text)) onChange(text);
      }}
      onKeyDown={(event: KeyboardEvent<HTMLInputElement>) => {
        // Before the form is submitted: it must ask for the day that the field shows.
        if (event.key === 'Enter' && !isComposing(event)) take();
        onKeyDown?.(event);
      }}
      onBlur={(event) => {
        take();
        onBlur?.(event);
      }}
    />
  );
}

/** Two fields on one line, and the words before and between them. */
export function FromTo({ children }: { readonly children: ReactNode }) {
  return <span className={styles.days}>{children}</span>;
}

export interface DaysProps {
  /** Day keys; an empty text leaves that end open. */
  readonly start: string;
  readonly end: string;
  readonly onChange: (start: string, end: string) => void;
  readonly disabled?: boolean;
}

/** From one day to another. */
export function Days({ start, end, onChange, disabled }: DaysProps) {
  return (
    <FromTo>
      <DayInput
        aria-label="开始日期"
        placeholder="开始日期"
        disabled={disabled}
        value={start}
        onChange={(day) => onChange(day, end)}
      />
      至
      <DayInput
        aria-label="结束日期"
        placeholder="结束日期"
        disabled={disabled}
        value={end}
        onChange={(day) => onChange(start, day)}
      />
    </FromTo>
  );
}
