import type { KeyboardEvent, RefObject } from 'react';
import { Command, type CommandProps } from './command.tsx';
import { isComposing } from './composing.ts';

export interface ListSearchProps extends Omit<CommandProps, 'ref' | 'onFocus' | 'onKeyDown'> {
  readonly search: RefObject<HTMLInputElement | null>;
  /** A selector for what the down key leads to: the first match beside the search. */
  readonly first: string;
  /** Runs an action once the list shows what was typed. Left out where it does so at once. */
  readonly whenShown?: (act: () => void) => void;
}

/** Finds what is listed; down leads into the list. */
export function ListSearch(props: ListSearchProps) {
  const { search, first, whenShown = (act) => act(), label, ...command } = props;
  return (
    <Command
      placeholder={label}
      {...command}
      ref={search}
      label={label}
      onKeyDown={(event: KeyboardEvent<HTMLInputElement>) => {
        if (event.key !== 'ArrowDown' || isComposing(event)) return;
        event.preventDefault();
        const place = event.currentTarget.closest('main');
        whenShown(() => place?.querySelector<HTMLElement>(first)?.focus());
      }}
    />
  );
}
