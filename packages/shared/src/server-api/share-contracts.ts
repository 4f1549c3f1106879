/*
 * Declares the API contracts for sharing customer statements, issuing document tickets and
 * managing a customer's WeChat binding. A contract joins a name, its access rules and two zod
 * schemas, and passes through defineV2Query or defineV2Command. The statement and ticket schemas
 * come from statements.ts, while the binding calls share one input and one view schema built here.
 */
import { z } from 'zod';
import { defineV2Command, defineV2Query } from './envelopes.ts';
import {
  createCustomerStatementBodySchema,
  createCustomerStatementResponseDataSchema,
  createDocumentTicketBodySchema,
  createDocumentTicketResponseDataSchema,
  publicCustomerStatementDataSchema,
} from './statements.ts';

const inShop = { auth: 'user', shopScoped: true } as const;
/**
 * Takes the sign-in and shop scope from inShop. The commands here spread it; the queries spread
 * inShop alone or, when public, spell out their own access.
 */
const command = { ...inShop, idempotency: 'none', transactional: false } as const;

export const shareCreateCustomerStatementContract = defineV2Command({
  name: 'share.createCustomerStatement',
  ...command,
  permission: 'customer.view',
  input: createCustomerStatementBodySchema,
  output: createCustomerStatementResponseDataSchema,
});

/** Customers open it without an account, and without the client. */
export const shareGetPublicStatementContract = defineV2Query({
  name: 'share.getPublicStatement',
  auth: 'public',
  shopScoped: false,
  permission: null,
  versionGateExempt: true,
  input: z.object({ token: z.string().min(1) }),
  output: publicCustomerStatementDataSchema,
});

/**
 * The body admits the table 'sales_orders' alone, which is why the permission concerns sales and
 * not customers.
 */
export const shareCreateDocumentTicketContract = defineV2Command({
  name: 'share.createDocumentTicket',
  ...command,
  permission: 'sales.view',
  input: createDocumentTicketBodySchema,
  output: createDocumentTicketResponseDataSchema,
});

/**
 * z.guid checks the shape of the id but not the version bits that z.uuid would demand.
 */
const customerSchema = z.object({ customerId: z.guid() });

/** A customer's binding to the shop's WeChat official account. */
export const wechatMpBindViewSchema = z.object({
  status: z.enum(['active', 'none']),
  /** Binding again is forbidden until it is reopened. */
  bindBlocked: z.boolean(),
  qrImageUrl: z.string().nullable(),
  subscribedAt: z.string().optional(),
});
export type WechatMpBindView = z.infer<typeof wechatMpBindViewSchema>;

export const wechatMpGetCustomerBindingContract = defineV2Query({
  name: 'wechatMp.getCustomerBinding',
  ...inShop,
  permission: 'customer.view',
  input: customerSchema,
  output: wechatMpBindViewSchema,
});

export const wechatMpGetCustomerBindQrContract = defineV2Query({
  name: 'wechatMp.getCustomerBindQr',
  ...inShop,
  permission: 'customer.view',
  input: customerSchema,
  output: wechatMpBindViewSchema,
});

/**
 * Answers with the same view as the binding queries, so a client can replace its state without
 * asking again.
 */
export const wechatMpRevokeCustomerBindingContract = defineV2Command({
  name: 'wechatMp.revokeCustomerBinding',
  ...command,
  permission: 'customer.edit',
  input: customerSchema,
  output: wechatMpBindViewSchema,
});

export const wechatMpReopenCustomerBindingContract = defineV2Command({
  name: 'wechatMp.reopenCustomerBinding',
  ...command,
  permission: 'customer.edit',
  input: customerSchema,
  output: wechatMpBindViewSchema,
});
