import { z } from 'zod';
import type { PartnerType } from '../../vocabulary/codes.ts';
import type {
  OpeningBalanceAdjustment,
  PartnerOpeningBalance,
  ReconciliationPreview,
  ReconciliationResult,
} from '../finance.ts';
import type { WechatBinding, WechatBindingInput } from '../organisation.ts';
import type {
  AdminPartnerPage,
  PartnerListOptions,
  PartnerProductRankingView,
  PartnerRef,
  PartnerSaveInput,
  PartnerStatementView,
  RankedProductRequest,
  RankingOptions,
  SavedPartner,
  StatementFlow,
  StatementOptions,
} from '../partners.ts';
import {
  amountSchema,
  countSchema,
  idSchema,
  idsSchema,
  keywordSchema,
  partnerRefSchema,
  partnerTypeSchema,
  textSchema,
} from './inputs.ts';
import { recordOf } from './record.ts';
import { byShell, longRead, read, write } from './row.ts';

const clearableSchema = textSchema.nullable().optional();

const listOptionsSchema = recordOf<PartnerListOptions>({
  offset: countSchema.optional(),
  limit: countSchema.optional(),
  tags: z.array(textSchema).optional(),
  ids: idsSchema.optional(),
});

const partnerSchema = recordOf<PartnerSaveInput>({
  partnerType: partnerTypeSchema,
  id: idSchema.optional(),
  name: textSchema.optional(),
  phone: clearableSchema,
  address: clearableSchema,
  remark: clearableSchema,
  openingAmount: amountSchema.optional(),
});

/** A blank day leaves its end open; the worker refuses what isn't a day. */
const days = { startDay: textSchema.optional(), endDay: textSchema.optional() };

const statementOptionsSchema = recordOf<StatementOptions>({
  ...days,
  limit: countSchema.optional(),
  after: z.object({ id: textSchema, occurredAt: countSchema }).optional(),
});

const rankingOptionsSchema = recordOf<RankingOptions>({
  ...days,
  keyword: keywordSchema.optional(),
  sortBy: z.enum(['amount', 'quantity']),
  limit: countSchema.optional(),
});

const rankedProductSchema = recordOf<RankedProductRequest>({
  partnerType: partnerTypeSchema,
  partnerId: idSchema,
  ...days,
  productBusinessId: textSchema,
  productCode: textSchema,
});

export const PARTNER_OPERATIONS = {
  listPartners: read<
    (partnerType: PartnerType, keyword: string, options?: PartnerListOptions) => AdminPartnerPage
  >(z.tuple([partnerTypeSchema, keywordSchema, listOptionsSchema.optional()])),
  savePartner: write<(input: PartnerSaveInput) => SavedPartner>(z.tuple([partnerSchema])),
  deletePartner: write<(partnerType: PartnerType, id: string) => void>(
    z.tuple([partnerTypeSchema, idSchema]),
  ),
  readPartnerStatement: longRead<
    (partnerType: PartnerType, partnerId: string, options?: StatementOptions) => PartnerStatementView
  >(z.tuple([partnerTypeSchema, idSchema, statementOptionsSchema.optional()])),
  readPartnerProductRanking: longRead<
    (partnerType: PartnerType, partnerId: string, options: RankingOptions) => PartnerProductRankingView
  >(z.tuple([partnerTypeSchema, idSchema, rankingOptionsSchema])),
  rankedProductBills: longRead<(request: RankedProductRequest) => readonly StatementFlow[]>(
    z.tuple([rankedProductSchema]),
  ),
  readPartnerOpeningBalance: read<(partnerType: PartnerType, partnerId: string) => PartnerOpeningBalance>(
    z.tuple([partnerTypeSchema, idSchema]),
  ),
  adjustPartnerOpeningBalance: write<
    (partnerType: PartnerType, partnerId: string, targetAmount: number) => OpeningBalanceAdjustment
  >(z.tuple([partnerTypeSchema, idSchema, amountSchema])),
  reconciliationPreview: read<(partner: PartnerRef) => ReconciliationPreview>(z.tuple([partnerRefSchema])),
  reconcilePartner: write<(partner: PartnerRef) => ReconciliationResult>(z.tuple([partnerRefSchema])),
  customerWechatBinding: byShell<(input: WechatBindingInput) => WechatBinding>(
    z.tuple([z.object({ customerId: idSchema, action: z.enum(['read', 'revoke', 'reopen']) })]),
  ),
};
