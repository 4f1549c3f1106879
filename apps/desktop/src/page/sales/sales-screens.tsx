import { matchesPermission } from '@marwinto/shared/access';
import type { ScannerPreferences } from '@marwinto/shared/bridge';
import { useCallback, useEffect, useState } from 'react';
import { account } from '../account.ts';
import { type Screen, useWorkspaceNavigation, type ViewScreenProps } from '../shell/workspaces/screen.ts';
import { type SalesSubTab, SalesWorkspace } from './counter/index.ts';

type SalesWorkspaceId = 'sales' | 'sales-exchange' | 'sales-aftersales';

const FIRST_TABS: Readonly<Record<SalesWorkspaceId, SalesSubTab>> = {
  sales: 'pos',
  'sales-exchange': 'exchange',
  'sales-aftersales': 'history',
};

function screenOf(id: SalesWorkspaceId): Screen {
  function SalesScreen(props: ViewScreenProps) {
    const { catalog, update, settings, acknowledgedRetail, copyRequest } = props;
    const { permissions, createProduct, setDirty } = useWorkspaceNavigation();
    const scanner = useScanner(settings);
    const canCreateProducts = matchesPermission(permissions, 'goods.product.create');
    const tellDirty = useCallback((isDirty: boolean) => setDirty(id, isDirty), [setDirty]);
    return (
      <SalesWorkspace
        catalog={catalog}
        update={update}
        initialSubTab={FIRST_TABS[id]}
        permissions={permissions}
        copyRequest={id === 'sales' && copyRequest?.kind === 'salesOrder' ? copyRequest : undefined}
        onManageProducts={canCreateProducts ? () => createProduct() : undefined}
        acknowledgedRetail={acknowledgedRetail}
        specAxisLabels={settings?.specAxisLabels}
        scanner={scanner}
        onDirtyChange={tellDirty}
      />
    );
  }
  return { needsView: true, Component: SalesScreen };
}

/** How the scanner of this computer is set up; read again whenever the shell has new settings. */
function useScanner(settings: ViewScreenProps['settings']): ScannerPreferences | undefined {
  const [scanner, setScanner] = useState<ScannerPreferences>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: new settings are the sign to read.
  useEffect(() => {
    account.readSettings().then(
      ({ device }) => setScanner(device.scanner),
      () => undefined,
    );
  }, [settings]);
  return scanner;
}

/** The workspaces of selling, for the shell. */
export const SALES_SCREENS: Readonly<Record<SalesWorkspaceId, Screen>> = {
  sales: screenOf('sales'),
  'sales-exchange': screenOf('sales-exchange'),
  'sales-aftersales': screenOf('sales-aftersales'),
};
