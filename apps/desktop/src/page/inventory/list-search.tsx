import type { KeyboardEvent, RefObject } from 'react';
import { Command, type CommandProps, isComposing } from '../controls/index.ts';

export interface ListSearchProps
  extends Pick<CommandProps, 'label' | 'value' | 'onChange' | 'onSubmit' | 'icon'> {
  readonly search: RefObject<HTMLInputElement | null>;
  /** Where down leads: the first of these beside the search. */
  readonly first: string;
}

/** Finds what is listed; down leads into the list. */
export function ListSearch({ search, first, label, ...props }: ListSearchProps) {
  return (
    <Command
      {...props}
      ref={search}
      label={label}
      placeholder={label}
      maxLength={100}
      onFocus={(event) => event.target.select()}
      onKeyDown={(event: KeyboardEvent<HTMLInputElement>) => {
        const target = event.currentTarget.closest('main')?.querySelector<HTMLElement>(first);
        if (event.key !== 'ArrowDown' || isComposing(event) || !target) return;
        event.preventDefault();
        target.focus();
      }}
    />
  );
}
