import {
  PURCHASE_FLOW_PERMISSIONS_REQUIRING_PRICE_VISIBILITY,
  PURCHASE_PRICE_PERMISSION,
} from '@marwinto/shared/access';
import type { OrgAdminData } from '@marwinto/shared/bridge';

type PermissionTree = OrgAdminData['permissionTree'];

/** The permissions of one node of the tree. */
export interface PermissionGroup {
  /** The keys that lead to it; with a dot and an entry's own code they make a permission's code. */
  readonly groupKey: string;
  readonly label: string;
  readonly entries: readonly { readonly code: string; readonly label: string }[];
}

export function flattenPermissionTree(tree: PermissionTree): readonly PermissionGroup[] {
  return flatten(tree, '', '');
}

function flatten(tree: PermissionTree, parentKey: string, parentLabel: string): PermissionGroup[] {
  return Object.entries(tree).flatMap(([key, { label: ownLabel, permissions = {}, children = {} }]) => {
    const groupKey = parentKey + key;
    const label = parentLabel + ownLabel;
    const entries = Object.entries(permissions).map(([code, name]) => ({ code, label: name }));
    const own = entries.length > 0 ? [{ groupKey, label, entries }] : [];
    return [...own, ...flatten(children, `${groupKey}.`, `${label} / `)];
  });
}

/** Groups under the heading of the node at the root that they belong to. */
export function groupByRoot(
  tree: PermissionTree,
): readonly { readonly title: string; readonly groups: readonly PermissionGroup[] }[] {
  return Object.entries(tree).map(([key, node]) => ({
    title: node.label,
    groups: flattenPermissionTree({ [key]: node }),
  }));
}

/** Ticks or unticks a permission, and what can't be had without it. */
export function tickPermission(code: string, isGranted: boolean): Readonly<Record<string, boolean>> {
  const needing = PURCHASE_FLOW_PERMISSIONS_REQUIRING_PRICE_VISIBILITY;
  if (isGranted && needing.includes(code)) return { [PURCHASE_PRICE_PERMISSION]: true, [code]: true };
  if (isGranted || code !== PURCHASE_PRICE_PERMISSION) return { [code]: isGranted };
  return Object.fromEntries([code, ...needing].map((lost) => [lost, false]));
}
