import type {
  AdminPartnerItem,
  AdminProductRecord,
  SessionSnapshot,
  SettingsView,
} from '@marwinto/shared/bridge';
import type { DocumentCenterType } from '@marwinto/shared/vocabulary';
import { type ComponentType, createContext, use, useEffect, useEffectEvent } from 'react';
import { type Store, type Till, useStore } from '../state/index.ts';
import type { ShellBusinessSettings } from './business-settings.ts';
import type { WorkspaceId } from './workspaces.ts';

export interface OrderCopy {
  readonly billNo: string;
  /** The order itself gives way to its copy. */
  readonly reopen: boolean;
}

/** What somebody who misses a product knows of it already, from his search or from a photographed document. */
export interface KnownProduct {
  /** The style number, and maybe the name behind it. */
  readonly code?: string;
  readonly barcode?: string;
  readonly colors?: readonly string[];
  readonly sizes?: readonly string[];
  /** Per base unit. */
  readonly retailPrice?: number;
  readonly costPrice?: number;
  readonly supplierId?: string;
}

/** A tag that was scanned where nothing is sold. */
export interface ScannedTag {
  readonly scanned: string;
}

/** What was counted in vain. */
export interface GoodsToCount {
  readonly codes: readonly string[];
}

/** Somebody who was searched for in vain. */
export interface WantedPartner {
  /** A name, or a telephone number. */
  readonly searched: string;
  /** Goes on with him where he is missed. */
  readonly onCreated: (partner: AdminPartnerItem) => void;
}

/** What one screen can ask another one to open with. A screen that takes such requests has its line here. */
export interface ScreenRequests {
  readonly documents: {
    readonly category: DocumentCenterType | undefined;
    /** The document that is opened. */
    readonly billNo?: string;
  };
  /** The checkout, whatever was looked at before, and in it a copy or a scan if one is asked for. */
  readonly sales: Partial<OrderCopy> | ScannedTag;
  readonly purchases: OrderCopy;
  readonly partners: WantedPartner;
  readonly suppliers: WantedPartner;
  readonly 'product-create': KnownProduct;
  readonly 'sales-aftersales': { readonly billNo: string };
  readonly 'inventory-check': GoodsToCount;
  /** The day whose figures are wanted. */
  readonly reports: { readonly day: string };
}

/** Each request has a number of its own, so that it is followed once. */
export type Numbered<Request> = Request & { readonly sequence: number };

export type LatestRequests = { readonly [Id in keyof ScreenRequests]?: Numbered<ScreenRequests[Id]> };

/** What every screen can ask of the shell. */
export interface WorkspaceNavigation {
  readonly permissions: readonly string[];
  readonly requests: Store<LatestRequests>;
  open(id: WorkspaceId): void;
  openWith<Id extends keyof ScreenRequests>(id: Id, request: ScreenRequests[Id]): void;
  /** Whether the user may open a workspace. */
  canOpen(id: WorkspaceId): boolean;
  /** Opens a new product's form; who asked for it gets the product and is returned to. */
  createProduct(onCreated?: (product: AdminProductRecord) => void, known?: KnownProduct): void;
  /** The new product's form is done, with or without a product. */
  leaveProductForm(created?: AdminProductRecord): void;
  /** Closing the window asks first as long as a screen holds lines that nobody has submitted. */
  setDirty(id: string, isDirty: boolean): void;
  /** The settings were read anew: all screens follow them. */
  settingsLoaded(view: SettingsView): void;
  /** The account has changed, its shops or its rights. Another shop has a window of its own, which shows the notice. */
  updateSession(session: SessionSnapshot, notice?: string): void;
}

export const WorkspaceNavigationContext = createContext<WorkspaceNavigation | null>(null);

export function useWorkspaceNavigation(): WorkspaceNavigation {
  const navigation = use(WorkspaceNavigationContext);
  if (!navigation) throw new Error('This screen needs the shell around it');
  return navigation;
}

/** Leads to where somebody is entered who was searched for in vain, and back with him. */
export function enterPartner(
  { open, openWith }: WorkspaceNavigation,
  archive: 'partners' | 'suppliers',
  missedAt: WorkspaceId,
  { searched, onCreated }: WantedPartner,
): void {
  openWith(archive, {
    searched,
    onCreated: (partner) => {
      open(missedAt);
      onCreated(partner);
    },
  });
}

/** The last request to this screen, if there was any. */
export function useScreenRequest<Id extends keyof ScreenRequests>(id: Id): LatestRequests[Id] {
  return useStore(useWorkspaceNavigation().requests, (requests) => requests[id]);
}

export type Refresh = () => Promise<unknown>;

/** Takes the shown workspace's own way to read itself, until the returned function is called. */
export const RefreshContext = createContext<((refresh: Refresh) => () => void) | null>(null);

/**
 * Reads what a screen shows: at once, whenever its workspace is opened again, and after news from the server. What
 * `read` rejects with is told above the workspace, with a button to try again.
 */
export function useRefresh(read: Refresh): void {
  const register = use(RefreshContext);
  const refresh = useEffectEvent(read);
  useEffect(() => register?.(() => refresh()), [register]);
}

/** What the shell gives each screen. */
export interface ScreenProps {
  readonly session: SessionSnapshot;
  /** Undefined until they are read. */
  readonly settings: ShellBusinessSettings | undefined;
}

export interface TillScreenProps extends ScreenProps {
  readonly till: Till;
}

/** A screen that works with the local database, or one that is there without it. */
export type Screen =
  | { readonly needsTill: true; readonly Component: ComponentType<TillScreenProps> }
  | { readonly needsTill: false; readonly Component: ComponentType<ScreenProps> };
