import { openAccount } from '../accounts/members.ts';
import { NO_PASSWORD } from '../accounts/passwords.ts';
import type { Backend } from '../backend.ts';
import { foundTenant } from '../organisation/new-tenant.ts';
import { phoneOf } from './sign-ins.ts';

const OWNER_NAME = '老板';

export function writeNewBusiness(backend: Backend): void {
  const userId = backend.random.id();
  const { tenantId } = foundTenant(backend, {
    name: '我的店铺',
    shopName: '总店',
    ownerId: userId,
    ownerName: OWNER_NAME,
  });
  openAccount(backend, { userId, tenantId, phone: phoneOf(0), isOwner: true, password: NO_PASSWORD });
}
