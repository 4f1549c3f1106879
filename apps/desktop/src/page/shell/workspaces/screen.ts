import type { CatalogView, SessionSnapshot, SettledRetailCheckout } from '@marwinto/shared/bridge';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import { type ComponentType, createContext, use } from 'react';
import type { ShellBusinessSettings } from './business-settings.ts';
import type { WorkspaceId } from './workspaces.ts';

/** A request of one screen to another. Each has a number of its own, so that it is followed once. */
export interface OrderCopyRequest {
  readonly kind: 'salesOrder' | 'purchaseOrder';
  readonly billNo: string;
  /** The order itself gives way to its copy. */
  readonly reopen: boolean;
  readonly sequence: number;
}

/** What every screen can ask of the shell. */
export interface WorkspaceNavigation {
  readonly permissions: readonly string[];
  open(id: WorkspaceId): void;
  /** Whether the user may open a workspace, and it is there. */
  canOpen(id: WorkspaceId): boolean;
  openDocuments(category?: DocumentCenterType): void;
  copyOrder(request: Omit<OrderCopyRequest, 'sequence'>): void;
  /** The work after a sale: returns, payments, its void. */
  openSale(billNo: string): void;
  /** Opens a new product's form; who asked for it gets the product and is returned to. */
  createProduct(onCreated?: (view: CatalogView) => void): void;
  /** Closing the window asks first as long as a screen holds lines that nobody has submitted. */
  setDirty(id: string, isDirty: boolean): void;
}

export const WorkspaceNavigationContext = createContext<WorkspaceNavigation | null>(null);

export function useWorkspaceNavigation(): WorkspaceNavigation {
  const navigation = use(WorkspaceNavigationContext);
  if (!navigation) throw new Error('This screen needs the shell around it');
  return navigation;
}

/** What the shell gives each screen. */
export interface ScreenProps {
  readonly session: SessionSnapshot;
  readonly settings: ShellBusinessSettings | undefined;
  /** Trades that the server has confirmed after all: their drafts are done. */
  readonly acknowledgedRetail: readonly SettledRetailCheckout[];
  readonly copyRequest: OrderCopyRequest | undefined;
  readonly documentCategory: DocumentCenterType | undefined;
  readonly billNo: string;
  /** Takes an answer into the workspace's own view. */
  readonly update: (view: CatalogView) => void;
  /** The screen's own way to read its view again, with its filters; null when it goes. */
  readonly registerRefresh: (refresh: (() => Promise<CatalogView>) | null) => void;
  readonly onSessionUpdated: (session: SessionSnapshot) => void;
  readonly onSettingsLoaded: () => void;
  /** Of the form of a new product: leads back to whoever asked for it. */
  readonly onProductSaved: (view: CatalogView) => void;
  readonly onProductCancelled: () => void;
}

export interface ViewScreenProps extends ScreenProps {
  readonly catalog: CatalogView;
}

/** A screen that shows its workspace's view, or one that reads its own data. */
export type Screen =
  | { readonly needsView: true; readonly Component: ComponentType<ViewScreenProps> }
  | { readonly needsView: false; readonly Component: ComponentType<ScreenProps> };
