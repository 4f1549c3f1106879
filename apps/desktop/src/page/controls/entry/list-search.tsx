import type { KeyboardEvent, RefObject } from 'react';
import { Command, type CommandProps } from './command.tsx';
import { isComposing } from './composing.ts';

export interface ListSearchProps extends Omit<CommandProps, 'ref' | 'onFocus' | 'onKeyDown'> {
  readonly search: RefObject<HTMLInputElement | null>;
  /** Where down leads: the first of these beside the search. */
  readonly first: string;
}

/** Finds what is listed; down leads into the list. */
export function ListSearch({ search, first, label, ...props }: ListSearchProps) {
  return (
    <Command
      placeholder={label}
      {...props}
      ref={search}
      label={label}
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
