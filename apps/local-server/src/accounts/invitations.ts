import { type Invitation, invitationDtoSchema } from '@marwinto/shared/server-api';
import type { Backend } from '../backend.ts';
import { refusalOf } from '../http/refusal.ts';
import type { SqlRow } from '../store/index.ts';

export interface ShopRole {
  readonly shopId: string;
  readonly roleId: string;
  readonly isDefault: boolean;
}

export interface StoredInvitation {
  readonly id: string;
  readonly tenantId: string;
  readonly inviterId: string;
  readonly phone: string;
  readonly name: string;
  readonly shopRoles: readonly ShopRole[];
  readonly createdAt: number;
}

export function listInvitations(
  { database }: Pick<Backend, 'database'>,
  by: 'phone' | 'tenant_id',
  value: string,
): StoredInvitation[] {
  return database
    .all(`select * from invitations where ${by} = ? order by created_at desc`, value)
    .map(readInvitation);
}

export function findInvitation({ database }: Pick<Backend, 'database'>, id: string): StoredInvitation {
  const row = database.get('select * from invitations where id = ?', id);
  if (!row) throw refusalOf(404, 'INVITATION_NOT_FOUND');
  return readInvitation(row);
}

export function saveInvitation({ database }: Pick<Backend, 'database'>, invitation: StoredInvitation): void {
  database.run(
    `insert into invitations (id, tenant_id, inviter_id, phone, name, shop_roles, created_at)
     values (?, ?, ?, ?, ?, ?, ?)`,
    invitation.id,
    invitation.tenantId,
    invitation.inviterId,
    invitation.phone,
    invitation.name,
    JSON.stringify(invitation.shopRoles),
    invitation.createdAt,
  );
}

export function removeInvitation({ database }: Pick<Backend, 'database'>, id: string): void {
  database.run('delete from invitations where id = ?', id);
}

/** Names what an invitation offers, for both sides. Leaves out those whose shop, role or inviter is gone. */
export function describeInvitations(
  { rows }: Pick<Backend, 'rows'>,
  invitations: readonly StoredInvitation[],
): Invitation[] {
  return invitations.flatMap(({ id, tenantId, inviterId, phone, shopRoles, createdAt }) => {
    const nameOf = (table: string, rowId: string) => {
      const row = rows.get(table, tenantId, rowId);
      return row?.isDeleted ? undefined : row?.name;
    };
    const invitation = {
      id,
      tenantId,
      tenantName: nameOf('tenants', tenantId),
      inviterName: nameOf('users', inviterId),
      inviteePhone: phone,
      shopRoles: shopRoles.map((role) => ({
        ...role,
        shopName: nameOf('shops', role.shopId),
        roleName: nameOf('roles', role.roleId),
      })),
      createdAt: new Date(createdAt).toISOString(),
    };
    return invitationDtoSchema.safeParse(invitation).data ?? [];
  });
}

function readInvitation(row: SqlRow): StoredInvitation {
  return {
    id: String(row.id),
    tenantId: String(row.tenant_id),
    inviterId: String(row.inviter_id),
    phone: String(row.phone),
    name: String(row.name),
    shopRoles: JSON.parse(String(row.shop_roles)),
    createdAt: Number(row.created_at),
  };
}
