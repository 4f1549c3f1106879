/*
 * Zod schemas for the staff, roles, permission tree, invitations and shops of a tenant. A server
 * answer goes through a DTO schema wrapped by `createApiSuccessSchema`, and the parsers lower down
 * are built on those wrapped schemas. Requests take the other way: the input schemas check what a
 * form or query holds and carry the Chinese messages for a refusal. The two sides differ on
 * purpose in strictness, so a rule added to an input schema does not reach the matching DTO.
 */
import { z } from 'zod';
import {
  isPermissionCode,
  PURCHASE_FLOW_PERMISSIONS_REQUIRING_PRICE_VISIBILITY,
  PURCHASE_PRICE_PERMISSION,
} from '../access/permissions.ts';
import {
  createApiSuccessSchema,
  createDataParser,
  limitedText,
  numericInputSchema,
  phoneSchema,
  trimmedText,
} from '../fields/fields.ts';

/**
 * The role inside a staff record may come without `permissions` and then counts as having none.
 * `systemRoleDtoSchema` has no such default and refuses a role without the list.
 */
export const systemStaffRoleDtoSchema = z.object({
  id: z.guid(),
  name: z.string().min(1),
  permissions: z.array(z.string()).default([]),
});

export const systemStaffShopDtoSchema = z.object({
  id: z.guid(),
  name: z.string().min(1),
  role: systemStaffRoleDtoSchema,
  isDefault: z.boolean(),
});

/**
 * `status` takes any text when read, while `updateStaffSchema` writes just "active" or "disabled".
 * A list with another status therefore still parses.
 */
export const systemStaffDtoSchema = z.object({
  id: z.guid(),
  name: z.string().min(1),
  phone: z.string().optional(),
  status: z.string(),
  shops: z.array(systemStaffShopDtoSchema),
});
export type SystemStaffDto = z.infer<typeof systemStaffDtoSchema>;

/** A person who already has an account is invited instead of created, and joins by accepting. */
export const addStaffResultSchema = z.discriminatedUnion('kind', [
  z.looseObject({
    kind: z.literal('created'),
    isExistingUser: z.boolean(),
    user: z.looseObject({ id: z.guid() }),
    userShops: z.array(
      z.looseObject({
        id: z.guid(),
        tenantId: z.guid(),
        userId: z.guid(),
        shopId: z.guid(),
        roleId: z.guid(),
        isDefault: z.boolean().optional(),
      }),
    ),
  }),
  z.looseObject({ kind: z.literal('invited'), invitationId: z.guid(), inviteePhone: z.string() }),
]);
export type AddStaffResult = z.infer<typeof addStaffResultSchema>;

/**
 * `code` and `description` may be null or absent, so code that reads them must handle both.
 */
export const systemRoleDtoSchema = z.object({
  id: z.guid(),
  tenantId: z.guid(),
  code: z.string().nullish(),
  name: z.string().min(1),
  description: z.string().nullish(),
  permissions: z.array(z.string()),
  /** Provided by the system; the tenant can't change it. */
  isSystem: z.boolean(),
  isDeleted: z.boolean(),
});
export type SystemRoleDto = z.infer<typeof systemRoleDtoSchema>;

export const permissionTreeNodeSchema = z.object({
  label: z.string().min(1),
  permissions: z.record(z.string(), z.string()).optional(),
  // The getter puts off the reference to `permissionTreeNodeSchema` until the constant has its
  // value. A plain property would read it inside its own initialiser and throw.
  get children() {
    return z.record(z.string(), permissionTreeNodeSchema).optional();
  },
});

/** Far above any real tree, far below what would exhaust the stack of the recursive check. */
const MAX_TREE_NESTING = 64;

/**
 * The order matters: the depth is checked on the raw value, and a failed check stops the pipe
 * before the recursive node schema walks the tree. Swapping the two would let a very deep answer
 * reach that recursion first.
 */
export const permissionTreeDtoSchema = z
  .unknown()
  .refine((tree) => isNestedWithin(tree, MAX_TREE_NESTING), '权限树层级过深')
  .pipe(z.record(z.string(), permissionTreeNodeSchema));
export type PermissionTreeDto = z.infer<typeof permissionTreeDtoSchema>;

function isNestedWithin(value: unknown, levels: number): boolean {
  // Texts, numbers and null use up no level; objects and arrays do, even empty ones. With 1 level
  // left `{ a: 'x' }` passes, but `{ a: {} }` fails because the inner object meets 0 levels. In a
  // permission tree each generation costs two levels, the node and its `children` record, so 64
  // levels hold 32 generations of nodes.
  if (typeof value !== 'object' || value === null) return true;
  return levels > 0 && Object.values(value).every((member) => isNestedWithin(member, levels - 1));
}

export const invitationShopRoleDtoSchema = z.object({
  shopId: z.guid(),
  shopName: z.string().min(1),
  roleId: z.guid(),
  roleName: z.string().min(1),
  isDefault: z.boolean(),
});

/**
 * An invitation without any shop role is refused, so a reader may count on a first entry in
 * `shopRoles`.
 */
export const invitationDtoSchema = z.object({
  id: z.guid(),
  tenantId: z.guid(),
  tenantName: z.string().min(1),
  inviterName: z.string().min(1),
  inviteePhone: z.string(),
  shopRoles: z.array(invitationShopRoleDtoSchema).min(1),
  createdAt: z.string(),
});
export type Invitation = z.infer<typeof invitationDtoSchema>;

const invitationListSchema = z.object({ invitations: z.array(invitationDtoSchema) });

export const systemStaffListResponseSchema = createApiSuccessSchema(z.array(systemStaffDtoSchema));
export const addStaffResponseSchema = createApiSuccessSchema(addStaffResultSchema);
export const systemRoleResponseSchema = createApiSuccessSchema(systemRoleDtoSchema);
export const systemRoleListResponseSchema = createApiSuccessSchema(z.array(systemRoleDtoSchema));
export const permissionTreeResponseSchema = createApiSuccessSchema(permissionTreeDtoSchema);
export const listMyInvitationsResponseSchema = createApiSuccessSchema(invitationListSchema);
export const listTenantInvitationsResponseSchema = createApiSuccessSchema(invitationListSchema);
/**
 * The literal makes `{ accepted: false }` a parse failure, so callers have no negative answer to
 * branch on.
 */
export const acceptInvitationResponseSchema = createApiSuccessSchema(z.object({ accepted: z.literal(true) }));
export const declineInvitationResponseSchema = createApiSuccessSchema(
  z.object({ declined: z.literal(true) }),
);

export const parseSystemStaffList = createDataParser(systemStaffListResponseSchema);
export const parseAddStaffResult = createDataParser(addStaffResponseSchema);
export const parseSystemRole = createDataParser(systemRoleResponseSchema);
export const parseSystemRoleList = createDataParser(systemRoleListResponseSchema);
export const parsePermissionTree = createDataParser(permissionTreeResponseSchema);

/** The three invitation parsers give the whole envelope. */
export function parseListMyInvitationsResponse(answer: unknown) {
  // `parse` throws when the answer doesn't fit, so a caller gets a typed envelope or an exception.
  return listMyInvitationsResponseSchema.parse(answer);
}

export function parseAcceptInvitationResponse(answer: unknown) {
  return acceptInvitationResponseSchema.parse(answer);
}

export function parseDeclineInvitationResponse(answer: unknown) {
  return declineInvitationResponseSchema.parse(answer);
}

const staffNameSchema = trimmedText(50, '姓名最多50个字符').min(1, '请输入姓名');
const staffStatusSchema = z.enum(['active', 'disabled']);

export const addStaffSchema = z.object({
  phone: phoneSchema,
  name: staffNameSchema,
  shopRoles: z
    .array(
      z.object({
        shopId: z.guid('无效的门店ID'),
        roleId: z.guid('无效的角色ID'),
        isDefault: z.boolean(),
      }),
    )
    .min(1, '请至少分配一个门店角色'),
});

/**
 * Picks from `addStaffSchema` so that phone and name keep one set of rules. `shopRoles` is left
 * out, so passing this schema doesn't make a complete request.
 */
export const addStaffFormSchema = addStaffSchema.pick({ phone: true, name: true });

/**
 * An empty object passes, as both fields may be absent. A name that is given must still not be
 * empty.
 */
export const updateStaffSchema = z.object({
  name: staffNameSchema.optional(),
  status: staffStatusSchema.optional(),
});

/**
 * Values outside the limits are refused, not clamped: a limit of 201 is an error. An absent limit
 * or offset stays undefined, as no default is filled in here.
 */
export const listStaffQuerySchema = z.object({
  limit: absentWhenBlank(
    numericInputSchema.pipe(
      z.int('分页条数必须为整数').min(1, '分页条数至少为 1').max(200, '分页条数最多为 200'),
    ),
  ),
  offset: absentWhenBlank(numericInputSchema.pipe(z.int('分页偏移必须为整数').min(0, '分页偏移不能为负数'))),
  shopId: absentWhenBlank(z.guid('无效的门店ID')),
  roleId: absentWhenBlank(z.guid('无效的角色ID')),
  status: absentWhenBlank(staffStatusSchema),
  search: absentWhenBlank(trimmedText(100, '搜索关键词最多100个字符')),
});

/** A form sends its empty fields as empty texts. */
function absentWhenBlank<Field extends z.ZodType>(field: Field) {
  // Blank text becomes undefined before the field sees it, so a `shopId` of two spaces counts as
  // no filter, while "abc" still fails as an invalid id. The inner `optional` lets that undefined
  // through, and the outer one lets the key be missing altogether. Values that aren't text pass on
  // unchanged.
  return z
    .preprocess(
      (value: z.input<Field> | undefined) =>
        typeof value === 'string' && value.trim() === '' ? undefined : value,
      field.optional(),
    )
    .optional();
}

const shopNameSchema = limitedText(200).min(1, 'name 不能为空');

export const createShopSchema = z.object({ name: shopNameSchema, isDefault: z.boolean().optional() });
/**
 * Unknown keys are dropped, so an `isDefault` sent with a rename is lost without an error.
 */
export const updateShopSchema = z.object({ name: shopNameSchema });

/** Replaces all of a staff member's shops and roles. */
export const updateStaffShopRolesSchema = z.object({
  shopRoles: z
    .array(
      z.object({
        shopId: z.guid('shopId 必须是有效的 UUID'),
        roleId: z.guid('roleId 必须是有效的 UUID'),
        isDefault: z.boolean().optional(),
      }),
    )
    .min(1, '至少保留一个门店角色；移除员工请使用删除员工'),
});

/**
 * An empty permission list fails just the minimum, because `every` holds for an empty list and
 * `some` finds nothing in it. Duplicates are removed last, keeping the first of each: `['a', 'b',
 * 'a']` becomes `['a', 'b']`. That can't empty a list that had passed the minimum.
 */
export const roleInputSchema = z.object({
  name: z.string().min(1),
  description: z.string().optional(),
  permissions: z
    .array(z.string())
    .refine((codes) => !codes.includes('*'), '不允许为角色配置 * 权限')
    .min(1, '至少需要选择 1 个权限')
    .refine((codes) => codes.every(isPermissionCode), {
      // Names the offending codes, so the message is built from the refused input at the time of
      // the failure.
      error: ({ input }) => `存在非法权限: ${unknownCodes(input).join(', ')}`,
    })
    .refine(
      (codes) => !codes.some(needsPriceVisibility) || codes.includes(PURCHASE_PRICE_PERMISSION),
      `采购相关权限必须同时授予 ${PURCHASE_PRICE_PERMISSION}，避免出现可操作采购但看不到采购价的角色配置`,
    )
    .overwrite((codes) => [...new Set(codes)]),
});
export type RoleInput = z.infer<typeof roleInputSchema>;

/**
 * The input of an issue is typed as unknown, hence the array check; anything else gives an empty
 * list.
 */
function unknownCodes(codes: unknown): readonly string[] {
  return Array.isArray(codes) ? codes.filter((code) => !isPermissionCode(code)) : [];
}

/**
 * A role holding such a code must hold `PURCHASE_PRICE_PERMISSION` too. The schema refuses the
 * role and doesn't add the missing code itself.
 */
function needsPriceVisibility(code: string): boolean {
  return PURCHASE_FLOW_PERMISSIONS_REQUIRING_PRICE_VISIBILITY.includes(code);
}
