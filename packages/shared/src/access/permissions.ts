/**
 * Holds the tree of permissions and answers from it which rights a list of codes grants and how a
 * right is worded for users. At load the tree is flattened into a list and a set of codes, while
 * the type level derives the same codes as a union. Grant checks compare plain strings and never
 * walk the tree. Wording first asks the set whether a code is known, then follows the parts of the
 * code down the tree to gather labels.
 */
export interface PermissionNode {
  readonly label: string;
  readonly permissions?: Readonly<Record<string, string>>;
  readonly children?: PermissionTree;
}
export type PermissionTree = Readonly<Record<string, PermissionNode>>;

/** The right of a super administrator: it stands alone in a permission list and no role holds it. */
const EVERYTHING = '*';

/** A permission's code is the path of keys that leads to it: `goods.product.view`. */
const TREE = {
  goods: {
    label: '货品',
    children: {
      product: {
        label: '商品',
        permissions: {
          view: '查看商品',
          create: '新建商品',
          edit: '编辑商品',
          disable: '停用商品',
          delete: '删除商品',
        },
      },
      purchase: {
        label: '采购',
        permissions: {
          view: '查看采购单',
          create: '采购开单',
          void: '作废采购单',
          view_supplier: '查看供应商',
          manage_supplier: '管理供应商',
        },
      },
      inventory_check: {
        label: '盘点',
        permissions: { view: '查看盘点单', create: '盘点开单', void: '作废盘点单' },
      },
      inventory_transfer: {
        label: '调拨',
        permissions: { view: '查看调拨单', create: '调拨开单', void: '作废调拨单' },
      },
      spec_master: {
        label: '颜色尺码',
        permissions: { create: '新建颜色尺码', edit: '编辑颜色尺码', delete: '删除颜色尺码' },
      },
    },
  },
  sales: {
    label: '销售',
    permissions: {
      view: '查看销售单',
      create: '销售开单',
      return: '退换货',
      final_payment: '收尾款',
      expense: '日常支出',
    },
  },
  customer: {
    label: '客户',
    permissions: {
      view: '查看客户',
      create: '新建客户',
      edit: '编辑客户',
      recharge: '客户储值',
      points_adjust: '调整积分',
    },
  },
  sensitive: {
    label: '敏感信息',
    children: {
      inventory: { label: '库存', permissions: { view: '查看库存数量' } },
      order: { label: '单据', permissions: { view_others: '查看他人单据' } },
      price: { label: '价格', permissions: { purchase: '查看采购价', profit: '查看利润' } },
      supplier: { label: '供应商', permissions: { phone: '查看供应商电话' } },
    },
  },
  reports: {
    label: '报表',
    children: {
      sales: { label: '经营报表', permissions: { view: '查看经营报表' } },
      product: { label: '商品报表', permissions: { view: '查看商品报表' } },
      account: { label: '资金报表', permissions: { view: '查看资金报表' } },
    },
  },
  settings: {
    label: '设置',
    children: {
      staff: {
        label: '员工',
        permissions: { view: '查看员工', create: '添加员工', edit: '编辑员工', delete: '移除员工' },
      },
      role: {
        label: '角色',
        permissions: { view: '查看角色', create: '新建角色', edit: '编辑角色', delete: '删除角色' },
      },
      merchant: { label: '店铺', permissions: { edit: '店铺设置' } },
      pricing: { label: '定价', permissions: { edit: '定价设置' } },
      print: { label: '打印', permissions: { view: '打印单据' } },
    },
  },
  new_arrivals: {
    label: '看新款',
    permissions: { view: '看新款', create: '发布新款' },
  },
  assistant: {
    label: '智能助手',
    permissions: { use: '智能助手' },
  },
} as const satisfies PermissionTree;
/**
 * The wider type allows lookups by arbitrary string keys; the constant itself keeps its literal
 * keys, from which the union of codes is derived.
 */
export const PERMISSION_TREE_INDEX: PermissionTree = TREE;

/**
 * Mirrors at the type level what the flattening does at run time: a node adds its key before its
 * own permissions and before the codes of its children. The final index turns the mapped object
 * into a union.
 */
type CodesOf<Tree> = {
  [Key in keyof Tree & string]:
    | (Tree[Key] extends { readonly permissions: infer Own } ? `${Key}.${keyof Own & string}` : never)
    | (Tree[Key] extends { readonly children: infer Children } ? `${Key}.${CodesOf<Children>}` : never);
}[keyof Tree & string];
export type Permission = CodesOf<typeof TREE>;

/**
 * Runs while the module loads, so the tree must be defined above it; the function may stand below
 * because its declaration is hoisted.
 */
export const ALL_PERMISSIONS: readonly string[] = codesOf(PERMISSION_TREE_INDEX, '');
const PERMISSION_CODES: ReadonlySet<string> = new Set(ALL_PERMISSIONS);

/** The right to see what goods cost the shop. */
export const PURCHASE_PRICE_PERMISSION = 'sensitive.price.purchase';

/** Users who write purchases without seeing prices enter wrong ones, so a role holds both rights or neither. */
export const PURCHASE_FLOW_PERMISSIONS_REQUIRING_PRICE_VISIBILITY: readonly string[] = [
  'goods.purchase.create',
  'goods.purchase.void',
];

/** Requiring `*` marks an operation for super administrators alone. */
export function matchesPermission(granted: readonly string[], required: string): boolean {
  // Codes match whole, never by prefix: holding `goods.product` would not grant
  // `goods.product.view`. When `*` itself is required, only `*` satisfies either half.
  return granted.includes(required) || granted.includes(EVERYTHING);
}

export function hasAnyPermission(granted: readonly string[], required: readonly string[]): boolean {
  // An empty requirement is refused here, even to a holder of `*`.
  return required.some((code) => matchesPermission(granted, code));
}

export function hasAllPermissions(granted: readonly string[], required: readonly string[]): boolean {
  // An empty requirement is met by everybody, since there is no code to fail.
  return required.every((code) => matchesPermission(granted, code));
}

export function isPermissionCode(value: string): boolean {
  return PERMISSION_CODES.has(value);
}

/** The labels on the way to a permission, or the code itself when the tree does not hold it. */
export function describePermission(code: string): string {
  if (code === EVERYTHING) return '超级管理员';
  // Must come before the walk, which looks keys up on plain objects and would also find inherited
  // ones such as `constructor`.
  if (!isPermissionCode(code)) return code;
  const labels = labelsOf(PERMISSION_TREE_INDEX, code.split('.'));
  // Drops a label that repeats the one before it: `new_arrivals.view` yields the same label twice
  // and shows it once, while `new_arrivals.create` shows both of its labels.
  return labels.filter((label, index) => label !== labels[index - 1]).join(' / ');
}

export function permissionDeniedMessage(codes: string | readonly string[]): string {
  // Wrapping and flattening lets a single code and a list take the same path. An empty list leaves
  // no label, and the sentence still reads well.
  const labels = [codes].flat().map((code) => `「${describePermission(code)}」`);
  return `您没有${labels.join('或')}权限，请联系管理员开通。`;
}

/** Whether an operator's rights cover all of the target's. */
export function permissionsDominate(operator: readonly string[], target: readonly string[]): boolean {
  // A target holding `*` is covered only by an operator who holds it too; the full list of codes
  // is not enough.
  return hasAllPermissions(operator, target);
}

/** A node's own permissions come before those of its children. */
function codesOf(tree: PermissionTree, parentPath: string): string[] {
  return Object.entries(tree).flatMap(([key, node]) => {
    // The path ends in a dot, so a permission or a child's key can be appended directly: `goods.`
    // becomes `goods.product.`, then `goods.product.view`.
    const path = `${parentPath}${key}.`;
    const own = Object.keys(node.permissions ?? {}).map((permission) => path + permission);
    return [...own, ...codesOf(node.children ?? {}, path)];
  });
}

/**
 * Takes one key per call and hands the rest to the children. An unknown or missing key ends the
 * walk with the labels found so far.
 */
function labelsOf(tree: PermissionTree, [key = '', ...rest]: readonly string[]): string[] {
  const node = tree[key];
  if (!node) return [];
  // Only the last part of a code can name a permission, so it is looked up once a single key
  // remains; a permission wins over a child of the same key.
  const permission = rest.length === 1 ? node.permissions?.[rest[0] ?? ''] : undefined;
  return permission ? [node.label, permission] : [node.label, ...labelsOf(node.children ?? {}, rest)];
}
