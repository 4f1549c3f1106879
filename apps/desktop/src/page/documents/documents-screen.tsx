import { account } from '../account.ts';
import { type Screen, type ScreenProps, useWorkspaceNavigation } from '../shell/workspaces/screen.ts';
import { DocumentCenter } from './document-center.tsx';

/** The document centre with what the shell offers. */
function Documents({ settings, documentCategory, registerRefresh }: ScreenProps) {
  const { permissions, canOpen, copyOrder } = useWorkspaceNavigation();
  /** The shell's own figures come with any view. */
  async function refreshWith(refresh: () => Promise<void>) {
    const [view] = await Promise.all([account.catalog(''), refresh()]);
    return view;
  }
  return (
    <DocumentCenter
      permissions={permissions}
      initialCategory={documentCategory}
      registerRefresh={(refresh) => registerRefresh(refresh && (() => refreshWith(refresh)))}
      retail={settings?.retailMode}
      pointsVisible={settings?.pointsVisible === true}
      onCopy={(kind) =>
        canOpen(kind === 'salesOrder' ? 'sales' : 'purchases')
          ? (billNo) => copyOrder({ kind, billNo, reopen: false })
          : undefined
      }
    />
  );
}

/** The workspace of all documents, for the shell. */
export const DOCUMENT_SCREENS = {
  documents: { needsView: false, Component: Documents },
} satisfies Record<string, Screen>;
