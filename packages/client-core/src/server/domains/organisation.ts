/*
 * Manages staff, roles, permissions and shops through one V2Client. Most answers run through a zod
 * schema before a caller sees them, so an answer of the wrong shape rejects the promise instead of
 * spreading further. Updates of staff and deletions hand the client's answer on without such a
 * parse. In the commands the signal comes before the key, so a caller with a key but no signal
 * passes undefined in between.
 */
import {
  type AddStaffResult,
  addStaffResultSchema,
  defaultGenerateRequestId,
  type PermissionTreeDto,
  permissionTreeDtoSchema,
  type SystemRoleDto,
  type SystemStaffDto,
  systemRoleDtoSchema,
  systemStaffDtoSchema,
  type V2EndpointInput,
  type V2EndpointOutput,
} from '@marwinto/shared/server-api';
import { z } from 'zod';
import type { V2Client } from '../command-client.ts';

/**
 * Takes a text or a number and gives a text, so an id of 7 becomes '7'. Null or a missing value
 * still fails.
 */
const anyText = z.union([z.string(), z.number()]).transform(String);

/**
 * A bad isDefault, such as 'yes', is read as undefined and does not cost the whole shop. A bad id
 * or name does make the parse throw.
 */
const shopSummarySchema = z.object({
  id: anyText,
  name: anyText,
  isDefault: z.boolean().optional().catch(undefined),
});
export type ShopSummary = z.infer<typeof shopSummarySchema>;

type StaffQuery = V2EndpointInput<'org.listStaff'>;
/**
 * The id is taken out because the methods get it as an argument of its own.
 */
type StaffChange = Omit<V2EndpointInput<'org.updateStaff'>, 'id'>;
type ShopRoles = Readonly<V2EndpointInput<'org.updateStaffShopRoles'>['shopRoles']>;
export type RoleBody = V2EndpointInput<'org.createRole'>;

/** Staff, roles and shops. The contracts leave the answers open, so they are checked here. */
export class AppOrgAdminApi {
  private readonly client: V2Client;

  constructor(client: V2Client) {
    this.client = client;
  }

  async listStaff(query: StaffQuery = {}, signal?: AbortSignal): Promise<SystemStaffDto[]> {
    // One member of staff that does not fit the schema rejects the whole list, not just that
    // entry.
    return z.array(systemStaffDtoSchema).parse(await this.client.query('org.listStaff', query, { signal }));
  }

  async getStaff(id: string, signal?: AbortSignal): Promise<SystemStaffDto> {
    return systemStaffDtoSchema.parse(await this.client.query('org.getStaff', { id }, { signal }));
  }

  async addStaff(
    body: V2EndpointInput<'org.addStaff'>,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<AddStaffResult> {
    const options = { signal, idempotencyKey };
    // The parse runs after the server has answered, so a schema error here does not mean that the
    // command was refused. Whoever repeats it should pass the same key again, as the default makes
    // a new one.
    return addStaffResultSchema.parse(await this.client.command('org.addStaff', body, options));
  }

  updateStaff(
    id: string,
    body: StaffChange,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<unknown> {
    // The id stands last so that it wins over one that the body might carry at run time.
    return this.client.command('org.updateStaff', { ...body, id }, { signal, idempotencyKey });
  }

  deleteStaff(
    id: string,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<V2EndpointOutput<'org.deleteStaff'>> {
    return this.client.command('org.deleteStaff', { id }, { signal, idempotencyKey });
  }

  updateStaffShopRoles(
    id: string,
    shopRoles: ShopRoles,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<unknown> {
    // Copies the readonly list into an array that the input type accepts.
    const input = { id, shopRoles: [...shopRoles] };
    return this.client.command('org.updateStaffShopRoles', input, { signal, idempotencyKey });
  }

  async listRoles(signal?: AbortSignal): Promise<SystemRoleDto[]> {
    return z.array(systemRoleDtoSchema).parse(await this.client.query('org.listRoles', {}, { signal }));
  }

  async createRole(
    body: RoleBody,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<SystemRoleDto> {
    const options = { signal, idempotencyKey };
    return systemRoleDtoSchema.parse(await this.client.command('org.createRole', body, options));
  }

  async updateRole(
    id: string,
    body: RoleBody,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<SystemRoleDto> {
    const options = { signal, idempotencyKey };
    // As in updateStaff, the argument overrides an id within the body.
    return systemRoleDtoSchema.parse(await this.client.command('org.updateRole', { ...body, id }, options));
  }

  deleteRole(
    id: string,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<V2EndpointOutput<'org.deleteRole'>> {
    return this.client.command('org.deleteRole', { id }, { signal, idempotencyKey });
  }

  async getPermissionTree(signal?: AbortSignal): Promise<PermissionTreeDto> {
    return permissionTreeDtoSchema.parse(await this.client.query('org.getPermissionTree', {}, { signal }));
  }

  async createShop(
    body: V2EndpointInput<'org.createShop'>,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<ShopSummary> {
    const options = { signal, idempotencyKey };
    // The caller gets only the id, name and default flag, as the object schema drops keys that it
    // does not name.
    return shopSummarySchema.parse(await this.client.command('org.createShop', body, options));
  }

  async updateShop(
    id: string,
    body: Omit<V2EndpointInput<'org.updateShop'>, 'id'>,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<ShopSummary> {
    const options = { signal, idempotencyKey };
    return shopSummarySchema.parse(await this.client.command('org.updateShop', { id, ...body }, options));
  }
}
