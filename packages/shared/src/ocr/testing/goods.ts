/** The catalogue of the shop that received the recorded notes. */
export interface RecordedGoods {
  /**
   * Recorded orders match goods by this id, and the expected lines begin with it, as in "M307 20 @
   * 52".
   */
  readonly id: string;
  readonly code: string;
  /** The price last paid for a base unit. */
  readonly cost: number;
  readonly colors?: readonly string[] | undefined;
  readonly sizes?: readonly string[] | undefined;
  readonly baseUnitName?: string | undefined;
  /**
   * Amounts are then expected in this unit: buttons at 6 per 斤 come out at 12 per kg, since a 斤 is
   * half a kilo.
   */
  readonly measureUnit?: string | undefined;
  /** Goods that are bought and sold by the pack. */
  readonly pack?: { readonly unitName: string; readonly ratio: number } | undefined;
  readonly status?: 'active' | 'inactive' | undefined;
}

/**
 * The recorded papers rely on these figures: T118 costs 16.5 with 5 to the pack, hence 82.5 for a
 * 手, and S312 costs 10 with 12 to the box, hence 120. Changing a cost or ratio here changes the
 * expected lines.
 */
export const RECORDED_GOODS: readonly RecordedGoods[] = [
  {
    id: 'M307',
    code: 'M307 加绒连帽卫衣',
    cost: 52,
    colors: ['藏青', '米白', '酒红', '黑色'],
    sizes: ['M', 'L', 'XL', '2XL'],
  },
  { id: 'T118', code: 'T118 纯棉圆领T恤', cost: 16.5, pack: { unitName: '手', ratio: 5 } },
  {
    id: 'F590',
    code: 'F590 灯芯绒阔腿裤',
    cost: 44,
    colors: ['咖色', '黑色'],
    sizes: ['M', 'L'],
    baseUnitName: '条',
  },
  { id: 'D905', code: 'D905 灯芯绒衬衫', cost: 43, colors: ['米白', '焦糖', '墨绿'], sizes: ['M', 'L'] },
  { id: 'Q210', code: 'Q210 高腰A字半身裙', cost: 57, colors: ['黑色', '咖色'], sizes: ['S', 'M'] },
  { id: 'Y613', code: 'Y613 仿貂绒开衫', cost: 74, colors: ['雾蓝', '奶白'], sizes: ['均码'] },
  { id: 'W66', code: 'W66 羊绒围巾', cost: 21, baseUnitName: '条' },
  { id: 'B08', code: 'B08 全棉斜纹面料', cost: 18, measureUnit: 'm' },
  { id: 'buttons', code: '散装纽扣', cost: 12, measureUnit: 'kg' },
  { id: 'S312', code: 'S312 纯棉袜', cost: 10, pack: { unitName: '箱', ratio: 12 } },
  { id: 'apron', code: '防水围裙', cost: 9.5 },
];
