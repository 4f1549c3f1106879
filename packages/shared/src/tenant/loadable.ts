/** A value that arrives after the page that shows it. */
export type Loadable<Value> =
  { readonly status: 'loading' } | { readonly status: 'ready'; readonly value: Value };

export function loadableLoading<Value>(): Loadable<Value> {
  return { status: 'loading' };
}

export function loadableReady<Value>(value: Value): Loadable<Value> {
  return { status: 'ready', value };
}

export function isLoadableReady<Value>(
  state: Loadable<Value>,
): state is Extract<Loadable<Value>, { readonly status: 'ready' }> {
  return state.status === 'ready';
}

export function readLoadableValue<Value>(state: Loadable<Value>): Value | undefined {
  // Undefined means loading here, so a ready state that holds undefined reads the same;
  // isLoadableReady tells the two apart.
  return isLoadableReady(state) ? state.value : undefined;
}

export function readLoadableOr<Value>(state: Loadable<Value>, whileLoading: Value): Value {
  // The status decides, not the truth of the value: a ready 0, null or false is returned and not
  // replaced by whileLoading.
  return isLoadableReady(state) ? state.value : whileLoading;
}
