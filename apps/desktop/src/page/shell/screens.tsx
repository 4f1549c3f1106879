import { Store } from '../state/index.ts';
import type { Screen, WorkspaceId } from '../workspaces/index.ts';
import { Home } from './home/home.tsx';

const HOME_SCREENS = { home: { needsTill: true, Component: Home } } satisfies Record<string, Screen>;

const sales = async () => (await import('../sales/index.ts')).SALES_SCREENS;
const purchases = async () => (await import('../purchases/index.ts')).PURCHASE_SCREENS;
const inventory = async () => (await import('../inventory/index.ts')).INVENTORY_SCREENS;
const documents = async () => (await import('../documents/index.ts')).DOCUMENT_SCREENS;
const finance = async () => (await import('../finance/index.ts')).FINANCE_SCREENS;
const partners = async () => (await import('../partners/index.ts')).PARTNER_SCREENS;
const products = async () => (await import('../products/index.ts')).PRODUCT_SCREENS;
const arrivals = async () => (await import('../arrivals/index.ts')).ARRIVAL_SCREENS;
const settings = async () => (await import('../settings/index.ts')).SETTINGS_SCREENS;
const reports = async () => (await import('../reports/index.ts')).REPORT_SCREENS;
const analytics = async () => (await import('../analytics/index.ts')).ANALYTICS_SCREENS;

/** The files that hold the screen of each workspace. After the home screen the others are loaded in this order. */
const SOURCES: { readonly [Id in WorkspaceId]: () => Promise<Readonly<Record<Id, Screen>>> } = {
  home: async () => HOME_SCREENS,
  sales,
  'sales-exchange': sales,
  'sales-aftersales': sales,
  products,
  'product-create': products,
  purchases,
  'purchase-return': purchases,
  inventory,
  'inventory-check': inventory,
  'inventory-transfer': inventory,
  documents,
  partners,
  suppliers: partners,
  finance,
  payments: finance,
  expenses: finance,
  reports,
  ranking: reports,
  settings,
  arrivals,
  analytics,
};

/** The screens that are loaded, and can be shown at once. */
export const loadedScreens = new Store<Partial<Record<WorkspaceId, Screen>>>(HOME_SCREENS);

export async function loadScreen<Id extends WorkspaceId>(id: Id): Promise<Screen> {
  const screens = await SOURCES[id]();
  loadedScreens.set(screens);
  return screens[id];
}

/** Loads all screens early, so that none has to be waited for, or is missing when the program's files are replaced. */
export async function loadScreensAhead(): Promise<void> {
  for (const id of Object.keys(SOURCES) as WorkspaceId[]) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    // A screen that fails here is loaded again when the user opens it, and then the failure is shown.
    await loadScreen(id).catch(() => undefined);
  }
}
