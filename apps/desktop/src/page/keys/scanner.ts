import type { ScannerPreferences } from '@marwinto/shared/bridge';
import { Store } from '../store.ts';

/** How the scanner of this computer is set up. */
export const scanner = new Store<ScannerPreferences>({
  mode: 'keyboard_wedge',
  suffixKey: 'Enter',
  prefix: '',
});
