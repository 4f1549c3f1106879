import { z } from 'zod';
import {
  manualPreorderCreateSchema,
  type PreorderDetail,
  type PreorderListPage,
} from '../../server-api/preorders.ts';
import type {
  ConfirmedPreorderSale,
  PreorderBody,
  PreorderListFilter,
  PreorderProduct,
} from '../preorders.ts';
import { cashSaleSchema } from '../sale-input.ts';
import type { CashSaleInput } from '../sales.ts';
import { idSchema, idsSchema, nothingSchema } from './inputs.ts';
import { byShell, read } from './row.ts';

const INCOMPLETE = '预订单结账参数无效';

export const PREORDER_OPERATIONS = {
  preorderCount: byShell<() => number>(nothingSchema),
  listPreorders: byShell<(filter: PreorderListFilter) => PreorderListPage>(
    z.tuple([z.object({ cursor: idSchema.optional(), includeCompleted: z.literal(true).optional() })]),
  ),
  getPreorderDetail: byShell<(requestId: string) => PreorderDetail>(z.tuple([idSchema])),
  cancelPreorder: byShell<(requestId: string) => void>(z.tuple([idSchema])),
  printPreorder: byShell<(requestId: string) => void>(z.tuple([idSchema])),
  preorderCatalog: read<(productIds: readonly string[]) => readonly PreorderProduct[]>(z.tuple([idsSchema])),
  savePreorder: byShell<(input: { readonly body: PreorderBody }) => PreorderDetail>(
    z.tuple([z.object({ body: manualPreorderCreateSchema as z.ZodType<PreorderBody> })]),
  ),
  confirmPreorderSale: byShell<(input: CashSaleInput, preorderId: string) => ConfirmedPreorderSale>(
    z.tuple([cashSaleSchema, z.string(INCOMPLETE).trim().min(1, INCOMPLETE)]),
  ),
};
