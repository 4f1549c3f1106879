import type { ScannerPreferences } from '@marwinto/shared/bridge';
import { useEffect, useState } from 'react';
import { account } from '../account.ts';

export const DEFAULT_SCANNER: ScannerPreferences = {
  mode: 'keyboard_wedge',
  suffixKey: 'Enter',
  prefix: '',
};

/** How the scanner of this computer is set up; read again whenever the shell has new settings. */
export function useScanner(settings: object | undefined): ScannerPreferences {
  const [scanner, setScanner] = useState(DEFAULT_SCANNER);
  // biome-ignore lint/correctness/useExhaustiveDependencies: new settings are the sign to read.
  useEffect(() => {
    account.readDevicePreferences().then(
      (device) => setScanner(device.scanner),
      () => undefined,
    );
  }, [settings]);
  return scanner;
}
