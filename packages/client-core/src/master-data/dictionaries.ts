import { type Database, eq, sortBy } from '@marwinto/object-store';
import { hasAnyPermission, matchesPermission } from '@marwinto/shared/access';
import type {
  CatalogScope,
  DictionaryType,
  MasterDataEntry,
  MasterDataInput,
  MasterDataUpdate,
  OpeningBalanceAdjustment,
  PartnerOpeningBalance,
} from '@marwinto/shared/bridge';
import { type OpeningBalanceScope, openingBalancePermission } from '@marwinto/shared/finance';
import { compareSizeNamesForDisplay } from '@marwinto/shared/sku';
import { isSystemSeedMasterDataName } from '@marwinto/shared/tenant';
import type { PartnerType } from '@marwinto/shared/vocabulary';
import { DICTIONARIES, type DictionaryModel, type MasterDataService } from './service.ts';

/** Reads and corrects what a partner and the shop owed each other at the start. */
export interface OpeningBalances {
  read(scope: OpeningBalanceScope): Promise<PartnerOpeningBalance>;
  /** Answers the id of the adjustment. */
  create(
    baseline: PartnerOpeningBalance,
    target: number,
    userId: string,
    permissions: readonly string[],
  ): Promise<string>;
}

export interface PartnerRef {
  readonly partnerType: PartnerType;
  readonly partnerId: string;
}

const CUSTOMER_TAG_VIEWERS = ['customer.view', 'customer.edit'];
const CATALOGUE_VIEWERS = ['goods.product.view', 'goods.spec_master.create'];

export function assertCanViewMasterDataType(permissions: readonly string[], type: DictionaryType): void {
  const isTag = type === 'customer_tag';
  const viewers = isTag ? CUSTOMER_TAG_VIEWERS : CATALOGUE_VIEWERS;
  if (hasAnyPermission(permissions, viewers)) return;
  throw new Error(isTag ? '当前账号无权查看客户标签' : '当前账号无权查看基础资料');
}

export function listMasterDataEntriesAdmin(
  database: Database,
  { tenantId, permissions }: CatalogScope,
  type: DictionaryType,
): MasterDataEntry[] {
  assertCanViewMasterDataType(permissions, type);
  const entries = database
    .collection(DICTIONARIES[type].model)
    .query(eq('tenant_id', tenantId), eq('is_deleted', false), sortBy('sort_order'), sortBy('name'))
    .models()
    .map((row) => toEntry(type, row));
  return type === 'size' ? entries.sort((a, b) => compareSizeNamesForDisplay(a.name, b.name)) : entries;
}

function toEntry(type: DictionaryType, row: DictionaryModel): MasterDataEntry {
  return {
    id: row.id,
    type,
    name: row.name,
    sortOrder: row.sortOrder,
    isSystemSeed: isSystemSeedMasterDataName(type, row.name),
    ...Object.fromEntries(DICTIONARIES[type].fields.map((field) => [field, Reflect.get(row, field)])),
  };
}

/** Answers the id of the new entry. */
export async function createMasterDataEntryAdmin(
  masterData: MasterDataService,
  scope: CatalogScope,
  { type, specAxisLabels, ...fields }: MasterDataInput,
): Promise<{ readonly id: string }> {
  const { id } = await masterData.createMasterData(type, fields, { ...scope, specAxisLabels });
  return { id };
}

export function updateMasterDataEntryAdmin(
  masterData: MasterDataService,
  scope: CatalogScope,
  { type, id, specAxisLabels, ...fields }: MasterDataUpdate,
): Promise<void> {
  return masterData.updateMasterData(type, id, fields, { ...scope, specAxisLabels });
}

export function deleteMasterDataEntryAdmin(
  masterData: MasterDataService,
  scope: CatalogScope,
  { type, id }: Pick<MasterDataUpdate, 'type' | 'id'>,
): Promise<void> {
  return masterData.deleteMasterData(type, id, scope);
}

export async function readPartnerOpeningBalanceAdmin(
  balances: OpeningBalances,
  { tenantId, shopId, permissions }: CatalogScope,
  { partnerType, partnerId }: PartnerRef,
): Promise<PartnerOpeningBalance> {
  if (!matchesPermission(permissions, openingBalancePermission(partnerType))) {
    throw new Error(`当前账号无权调整${partnerType === 'customer' ? '客户' : '供应商'}期初余额`);
  }
  return balances.read({ tenantId, shopId, partnerType, partnerId });
}

/** The adjustment holds only if nobody else has changed the balance since it was read. */
export async function adjustPartnerOpeningBalanceAdmin(
  balances: OpeningBalances,
  scope: CatalogScope,
  { targetAmount, ...partner }: PartnerRef & { readonly targetAmount: number },
): Promise<OpeningBalanceAdjustment> {
  const baseline = await readPartnerOpeningBalanceAdmin(balances, scope, partner);
  const adjustmentId = await balances.create(baseline, targetAmount, scope.userId, scope.permissions);
  const { partnerName, snapshot } = await readPartnerOpeningBalanceAdmin(balances, scope, partner);
  return { adjustmentId, partnerName, openingBalance: snapshot.openingBalance };
}
