import { ERROR_MESSAGES } from '@marwinto/shared/errors';
import {
  type AppVersionConfig,
  type AuthShopDto,
  evaluateVersionGate,
  parseAppPlatform,
} from '@marwinto/shared/server-api';
import { listShops, type SignedInUser } from '../accounts/access.ts';
import type { Backend } from '../backend.ts';
import type { HttpRequest } from './exchange.ts';
import { Refusal } from './refusal.ts';

/** Refuses a client that is too old, with what it needs to know to replace itself. */
export function requireVersion(request: HttpRequest, versions: AppVersionConfig): void {
  const { blocked, policy } = evaluateVersionGate({
    config: versions,
    clientPlatform: parseAppPlatform(request.header('x-app-platform')),
    installedVersion: request.header('x-app-version') ?? '',
  });
  if (!blocked) return;
  const code = 'CLIENT_VERSION_TOO_OLD';
  throw new Refusal(426, code, policy?.message ?? ERROR_MESSAGES[code], policy);
}

/** The shop that the request names, in which the user must have a role. */
export function findShop(
  backend: Backend,
  user: SignedInUser,
  request: HttpRequest,
): AuthShopDto | undefined {
  const shopId = request.header('x-shop-id');
  if (!shopId) return undefined;
  return listShops(backend, user).find(({ id }) => id === shopId);
}

export function requireShop(backend: Backend, user: SignedInUser, request: HttpRequest): AuthShopDto {
  const shop = findShop(backend, user, request);
  if (shop) return shop;
  throw new Refusal(403, 'PERMISSION_DENIED', '您没有该门店的权限，请切换门店');
}
