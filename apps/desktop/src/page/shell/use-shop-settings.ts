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
      // A new object, so that the screens also read this computer's own settings again.
      return isLoadableReady(next) ? loadableReady({ ...next.value }) : next;
    });
  }, []);

  useEffect(() => {
    // If this fails, the screens go on with the settings that they know.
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
