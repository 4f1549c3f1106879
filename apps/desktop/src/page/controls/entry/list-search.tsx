import type { KeyboardEvent, RefObject } from 'react';
import { Command, type CommandProps } from './command.tsx';
import { isComposing } from './composing.ts';

export interface ListSearchProps extends Omit<CommandProps, 'ref' | 'onFocus' | 'onKeyDown'> {
  readonly search: RefObject<HTMLInputElement | null>;
  /** A selector for what the down key leads to: the first match beside the search. */
  readonly first: string;
}

/** Finds what is listed; down leads into the list. */
export function ListSearch(props: ListSearchProps) {
  const { search, first, label, ...command } = props;
  return (
    <Command
      placeholder={label}
      {...command}
      ref={search}
      label={label}
      onKeyDown={(event: KeyboardEvent<HTMLInputElement>) => {
        if (event.key !== 'ArrowDown' || isComposing(event)) return;
        event.preventDefault();
        event.currentTarget.closest('main')?.querySelector<HTMLElement>(first)?.focus();
      }}
    />
  );
}
