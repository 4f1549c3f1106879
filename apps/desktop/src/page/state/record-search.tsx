import type { KeyboardEvent, RefObject } from 'react';
import {
  Command,
  isPressToSettle,
  type LongListHandle,
  SearchField,
  WHOLE_FIGURE,
} from '../controls/index.ts';
import { isComposing, keepKeysUntil, precedeDroppedKeys } from '../keys/index.ts';
import { type Store, useStore } from '../store.ts';

export interface SearchedRecords {
  /** Whether there is a bill that the corner is for. */
  readonly hasInHand: boolean;
  type(change: { readonly keyword: string }): void;
  /** Takes in hand what is meant by the text. */
  find(): Promise<void>;
  whenShown(act: () => void): void;
}

interface SearchProps {
  readonly label: string;
  readonly placeholder?: string;
  readonly records: SearchedRecords;
  /** Holds the text. */
  readonly store: Store<{ readonly query: { readonly keyword: string } }>;
}

export interface RecordSearchProps extends SearchProps {
  readonly ref: RefObject<HTMLInputElement | null>;
  /** Down leads to the records that are listed. */
  readonly onDown: (event: KeyboardEvent<HTMLInputElement>) => void;
}

/** Finds recorded bills. Ctrl Enter finds one first, as Enter does, because the corner is for no other. */
export function RecordSearch(props: RecordSearchProps) {
  const { ref, label, placeholder = label, records, store, onDown } = props;
  const { keyword: value } = useStore(store).query;

  async function find(key?: globalThis.KeyboardEvent): Promise<void> {
    await records.find();
    if (!key) return;
    if (records.hasInHand) keepKeysUntil(Promise.resolve(), key);
    // Several bills have it, or none: whoever is at the next one by now believes that this one is booked.
    else precedeDroppedKeys(`${store.get().query.keyword}\n`);
  }

  return (
    <Command
      {...{ ref, label, placeholder, value }}
      icon="search"
      maxLength={100}
      onChange={(keyword) => records.type({ keyword })}
      onSubmit={() => keepKeysUntil(find())}
      onKeyDown={(event) => {
        if (event.key === 'ArrowDown' && !isComposing(event)) {
          event.preventDefault();
          records.whenShown(() => onDown(event));
        } else if (isPressToSettle(event) && !records.hasInHand) {
          event.preventDefault();
          event.currentTarget.select();
          keepKeysUntil(find(event.nativeEvent));
        }
      }}
    />
  );
}

export interface RecordSearchFieldProps extends SearchProps {
  /** The records that are listed. Enter leads there: what is typed next is for the form. */
  readonly list?: RefObject<LongListHandle | null>;
}

/** The same in a panel beside a form: the corner is for that, and for none of the records. */
export function RecordSearchField(props: RecordSearchFieldProps) {
  const { label, placeholder = label, records, store, list } = props;
  const { keyword: value } = useStore(store).query;

  async function find(field: HTMLInputElement): Promise<void> {
    await records.find();
    // Where none is found, the next key replaces the words.
    field.select();
    list?.current?.focus();
  }

  return (
    <SearchField
      {...WHOLE_FIGURE}
      data-scan="search"
      maxLength={100}
      {...{ label, placeholder, value }}
      onChange={(keyword) => records.type({ keyword })}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || isComposing(event)) return;
        if (isPressToSettle(event)) {
          // Whoever has found nothing still types here, be it the next partner or his money.
          if (list && !list.current) precedeDroppedKeys(`${value}\n`);
          return;
        }
        event.preventDefault();
        keepKeysUntil(find(event.currentTarget));
      }}
    />
  );
}
