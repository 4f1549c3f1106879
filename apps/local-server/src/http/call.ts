import type { API_V2_ENDPOINTS, AuthShopDto, V2EndpointName } from '@marwinto/shared/server-api';
import type { z } from 'zod';
import { permissionsIn, type SignedInUser } from '../accounts/access.ts';
import type { Writer } from '../backend.ts';
import { Refusal, refusalOf } from './refusal.ts';

/** The user, device and shop of one request. */
export class Call {
  readonly requestId: string;
  readonly deviceId: string | undefined;
  private readonly signedInUser: SignedInUser | undefined;
  private readonly currentShop: AuthShopDto | undefined;

  constructor(call: {
    readonly requestId: string;
    readonly deviceId: string | undefined;
    readonly user: SignedInUser | undefined;
    readonly shop: AuthShopDto | undefined;
  }) {
    this.requestId = call.requestId;
    this.deviceId = call.deviceId;
    this.signedInUser = call.user;
    this.currentShop = call.shop;
  }

  get user(): SignedInUser {
    if (!this.signedInUser) throw refusalOf(401, 'AUTH_UNAUTHORIZED');
    return this.signedInUser;
  }

  get shop(): AuthShopDto {
    if (!this.currentShop) throw new Refusal(403, 'PERMISSION_DENIED', '请先选择门店');
    return this.currentShop;
  }

  /** Empty where the request names no shop and needs none. */
  get currentShopId(): string {
    return this.currentShop?.id ?? '';
  }

  get permissions(): readonly string[] {
    return permissionsIn(this.user, this.shop);
  }

  get writer(): Writer | undefined {
    const user = this.signedInUser;
    return user && { tenantId: user.tenantId, userId: user.userId, deviceId: this.deviceId };
  }
}

type Contracts = typeof API_V2_ENDPOINTS;

/** Does what one endpoint of the command interface promises. Commands run in a transaction. */
export type Handler<Name extends V2EndpointName> = (
  input: z.output<Contracts[Name]['input']>,
  call: Call,
) => z.input<Contracts[Name]['output']>;

/** An endpoint without a handler is refused as a service that this server doesn't have. */
export type Handlers = { readonly [Name in V2EndpointName]?: Handler<Name> };
