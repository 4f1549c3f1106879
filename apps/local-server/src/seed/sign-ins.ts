import { findAccount, listShops } from '../accounts/access.ts';
import type { Backend } from '../backend.ts';

/** An account with which somebody can sign in; its code comes when it is asked for. */
export interface SignIn {
  readonly phone: string;
  readonly name: string;
  readonly role: string;
  readonly shops: readonly string[];
}

const FIRST_PHONE = 13800000001;

export function phoneOf(index: number): string {
  return String(FIRST_PHONE + index);
}

/** The accounts of the first business, the owner's first. */
export function listSignIns(backend: Backend): SignIn[] {
  const owner = findAccount(backend, 'phone', phoneOf(0));
  if (!owner) return [];
  return backend.rows
    .selectLive('users', owner.tenantId)
    .flatMap(({ id, name }) => {
      const account = findAccount(backend, 'user_id', String(id));
      const shops = account ? listShops(backend, account) : [];
      const [shop] = shops;
      if (!account || !shop) return [];
      const { phone } = account;
      return [{ phone, name: String(name), role: shop.role.name, shops: shops.map((each) => each.name) }];
    })
    .sort((left, right) => Number(left.phone) - Number(right.phone));
}
