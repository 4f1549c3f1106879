import { matchesPermission } from '@marwinto/shared/access';
import type { ScannerPreferences } from '@marwinto/shared/bridge';
import { useCallback, useEffect, useState } from 'react';
import { account } from '../account.ts';
import { type Screen, useWorkspaceNavigation, type ViewScreenProps } from '../shell/workspaces/screen.ts';
import type { KeptText } from '../state/index.ts';
import { type KeptForms, SalesWorkspace, type SalesWorkspaceProps } from './counter/index.ts';

interface SalesScreenProps
  extends ViewScreenProps,
    Pick<SalesWorkspaceProps, 'initialSubTab' | 'onCopySale'> {
  readonly id: string;
}

/** The sales workspace with what the shell offers. */
function SalesScreen({ id, initialSubTab, onCopySale, ...props }: SalesScreenProps) {
  const { catalog, update, settings, acknowledgedRetail, copyRequest } = props;
  const { permissions, canOpen, createProduct, setDirty } = useWorkspaceNavigation();
  const scanner = useScanner(settings);
  const kept = useKeptForms(props.session.shopId, id);
  const canCreateProducts =
    matchesPermission(permissions, 'goods.product.create') && canOpen('product-create');
  const noteDirty = useCallback((isDirty: boolean) => setDirty(id, isDirty), [id, setDirty]);
  if (!kept) return null;
  return (
    <SalesWorkspace
      kept={kept}
      catalog={catalog}
      update={update}
      initialSubTab={initialSubTab}
      permissions={permissions}
      copyRequest={copyRequest}
      onCopySale={onCopySale}
      onManageProducts={canCreateProducts ? () => createProduct() : undefined}
      acknowledgedRetail={acknowledgedRetail}
      specAxisLabels={settings?.specAxisLabels}
      scanner={scanner}
      onDirtyChange={noteDirty}
    />
  );
}

function Checkout({ copyRequest, ...props }: ViewScreenProps) {
  const ownRequest = copyRequest?.kind === 'salesOrder' ? copyRequest : undefined;
  return <SalesScreen {...props} copyRequest={ownRequest} id="sales" initialSubTab="pos" />;
}

function Exchange(props: ViewScreenProps) {
  return <SalesScreen {...props} copyRequest={undefined} id="sales-exchange" initialSubTab="exchange" />;
}

/** This screen begins anew with each sale, so a copy goes to the counter. */
function AfterSales(props: ViewScreenProps) {
  const { copyOrder } = useWorkspaceNavigation();
  return (
    <SalesScreen
      {...props}
      copyRequest={undefined}
      onCopySale={(billNo, reopen) => copyOrder({ kind: 'salesOrder', billNo, reopen })}
      id="sales-aftersales"
      initialSubTab="history"
    />
  );
}

/** Undefined until they are read. */
function useKeptForms(shopId: string, id: string): KeptForms | undefined {
  const [kept, setKept] = useState<KeptForms>();
  useEffect(() => {
    void Promise.all([readKept(shopId, id), readKept(shopId, `${id}.exchange`)]).then(
      ([checkout, exchange]) => setKept({ checkout, exchange }),
    );
  }, [shopId, id]);
  return kept;
}

async function readKept(shopId: string, form: string): Promise<KeptText> {
  return {
    // The counter is there without it.
    text: await account.readDraft(shopId, form).catch(() => ''),
    write: (text, isContinued) => account.keepDraft(shopId, form, text, isContinued),
  };
}

/** How the scanner of this computer is set up; read again whenever the shell has new settings. */
function useScanner(settings: ViewScreenProps['settings']): ScannerPreferences | undefined {
  const [scanner, setScanner] = useState<ScannerPreferences>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: new settings are the sign to read.
  useEffect(() => {
    account.readDevicePreferences().then(
      (device) => setScanner(device.scanner),
      () => undefined,
    );
  }, [settings]);
  return scanner;
}

/** The workspaces of selling, for the shell. */
export const SALES_SCREENS = {
  sales: { needsView: true, Component: Checkout },
  'sales-exchange': { needsView: true, Component: Exchange },
  'sales-aftersales': { needsView: true, Component: AfterSales },
} satisfies Record<string, Screen>;
