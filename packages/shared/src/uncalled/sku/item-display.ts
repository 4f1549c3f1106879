export interface ItemBadge {
  readonly type: string;
  /** The caller's own label; when not empty it wins over the standard one. */
  readonly label?: string;
  /** Set for `data_issue`: `invalid_quantity`, `invalid_price` or `both_invalid`. */
  readonly issueType?: string;
}

export interface BadgeColors {
  readonly background: string;
  readonly text: string;
  readonly border: string;
}

export const DEFAULT_UNIFIED_ITEM_CONFIG = {
  showInventory: true,
  enablePriceEdit: true,
  enableSkuRefinement: true,
  autoSumSkuQuantity: false,
  priceLabel: '单价',
  quantityLabel: '数量',
  showSubtotal: true,
  showImage: true,
  defaultExpanded: false,
  showAccuracyWarning: false,
  businessType: 'sales',
  showSkuInventory: false,
  showDelete: true,
} as const;

const GREEN: BadgeColors = { background: '#E8F5E9', text: '#2E7D32', border: '#4CAF50' };
const GREY: BadgeColors = { background: '#F5F5F5', text: '#616161', border: '#9E9E9E' };

const BADGES: ReadonlyMap<string, { readonly label: string; readonly colors: BadgeColors }> = new Map([
  ['new_product', { label: '新产品', colors: GREEN }],
  ['new_sku', { label: '新规格', colors: { background: '#FFF3E0', text: '#E65100', border: '#FF9800' } }],
  ['restock', { label: '补货', colors: { background: '#E3F2FD', text: '#1565C0', border: '#2196F3' } }],
  ['return', { label: '退', colors: { background: '#FFEBEE', text: '#C62828', border: '#EF5350' } }],
  ['exchange', { label: '换', colors: GREEN }],
  [
    'data_issue',
    { label: '数据异常', colors: { background: '#FFE5E5', text: '#C62828', border: '#EF5350' } },
  ],
  [
    'inventory_sale',
    { label: '库存售货', colors: { background: '#E5F2FF', text: '#007AFF', border: '#007AFF' } },
  ],
]);

const ISSUE_LABELS: ReadonlyMap<string | undefined, string> = new Map([
  ['invalid_quantity', '数量异常'],
  ['invalid_price', '单价异常'],
]);

export function getBadgeLabel(badge: ItemBadge): string {
  if (badge.label) return badge.label;
  const issueLabel = badge.type === 'data_issue' ? ISSUE_LABELS.get(badge.issueType) : undefined;
  return issueLabel ?? BADGES.get(badge.type)?.label ?? '';
}

export function getBadgeColors(badge: ItemBadge): BadgeColors {
  return BADGES.get(badge.type)?.colors ?? GREY;
}
