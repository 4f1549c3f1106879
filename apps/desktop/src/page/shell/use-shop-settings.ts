import type { SettingsView } from '@marwinto/shared/bridge';
import { isLoadableReady, loadableReady } from '@marwinto/shared/tenant';
import { useCallback, useEffect, useState } from 'react';
import { account, onAccountEvent } from '../account.ts';
import { applyLoadedShellBusinessSettings, createInitialShellBusinessSettings } from '../workspaces/index.ts';

/** The settings of the shop that all screens follow, and how they take those that a screen has read or saved. */
export function useShopSettings() {
  const [settings, setSettings] = useState(createInitialShellBusinessSettings);

  const takeSettings = useCallback(({ business }: SettingsView) => {
    setSettings((previous) => {
      const next = applyLoadedShellBusinessSettings(previous, business);
      // What only this computer has set is a sign to read it, too.
      return isLoadableReady(next) ? loadableReady({ ...next.value }) : next;
    });
  }, []);

  useEffect(() => {
    // Without an answer the screens go on with what they know.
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
