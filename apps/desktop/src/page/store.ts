import { useRef, useSyncExternalStore } from 'react';

/**
 * State that outlives a render: work that is under way always reads and changes what is there now. A component is
 * drawn again only when the part that it has selected changes.
 */
export class Store<State extends object> {
  private state: State;
  private readonly listeners = new Set<() => void>();

  constructor(state: State) {
    this.state = state;
  }

  readonly get = (): State => this.state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  set(change: Partial<State>): void {
    const names = Object.keys(change) as (keyof State)[];
    if (names.every((name) => Object.is(this.state[name], change[name]))) return;
    this.replace({ ...this.state, ...change });
  }

  /** Puts another state in place of all that is there: an optional field that it lacks is gone. */
  replace(state: State): void {
    this.state = state;
    for (const listener of this.listeners) listener();
  }
}

/** Calls the listener after a change of any source, until the returned function is called. */
export function subscribeAll(
  stores: readonly Pick<Store<object>, 'subscribe'>[],
  listener: () => void,
): () => void {
  const ends = stores.map((store) => store.subscribe(listener));
  return () => {
    for (const end of ends) end();
  };
}

/** Calls the listener only when the value of `read` has changed. */
export function changesOf(
  store: Pick<Store<object>, 'subscribe'>,
  read: () => string,
): Pick<Store<object>, 'subscribe'> {
  return {
    subscribe(listener) {
      let known = read();
      return store.subscribe(() => {
        const now = read();
        if (now === known) return;
        known = now;
        listener();
      });
    },
  };
}

export function useStore<State extends object>(store: Store<State>): State;
export function useStore<State extends object, Part>(
  store: Store<State>,
  select: (state: State) => Part,
): Part;
export function useStore<State extends object, Part>(
  store: Store<State>,
  select?: (state: State) => Part,
): State | Part {
  const read = (): State | Part => (select ? select(store.get()) : store.get());
  return useSyncExternalStore(store.subscribe, read);
}

/** The value of the first render, for as long as the component lives. */
export function useOnce<Value>(create: () => Value): Value {
  const value = useRef<{ readonly current: Value }>(undefined);
  value.current ??= { current: create() };
  return value.current.current;
}
