import type { SettingsView } from '@marwinto/shared/bridge';
import { useCallback, useEffect, useState } from 'react';
import { account, onAccountEvent } from '../account.ts';
import { scanner } from '../keys/index.ts';
import { applyLoadedShellBusinessSettings, createInitialShellBusinessSettings } from '../workspaces/index.ts';

/** The settings of the shop that all screens follow, and how they take those that a screen has read or saved. */
export function useShopSettings() {
  const [settings, setSettings] = useState(createInitialShellBusinessSettings);

  const takeSettings = useCallback(({ business, device }: SettingsView) => {
    scanner.replace(device.scanner);
    setSettings((previous) => applyLoadedShellBusinessSettings(previous, business));
  }, []);

  useEffect(() => {
    // If this fails, the screens go on with the settings that they know.
    account.readDevicePreferences().then(
      (device) => scanner.replace(device.scanner),
      () => undefined,
    );
    account.readSettings().then(takeSettings, () => undefined);
  }, [takeSettings]);

  useEffect(
    () =>
      onAccountEvent('settings-updated', (business) =>
        setSettings((previous) => applyLoadedShellBusinessSettings(previous, business)),
      ),
    [],
  );

  return { settings, takeSettings };
}
