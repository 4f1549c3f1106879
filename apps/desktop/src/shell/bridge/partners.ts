import type {
  DayRange,
  PartnerListOptions,
  PartnerOperations,
  PartnerSaveInput,
  RankingOptions,
} from '@marwinto/shared/bridge';
import { z } from 'zod';
import { customerWechatBindingInSession } from '../services/index.ts';
import type { DesktopSession } from '../session/index.ts';
import type { CatalogClient } from './catalog-client.ts';
import {
  amountSchema,
  countSchema,
  idSchema,
  keywordSchema,
  partnerRefSchema,
  partnerTypeSchema,
  textSchema,
} from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

const clearableSchema = textSchema.nullable().optional();

const listOptionsSchema = recordOf<PartnerListOptions>({
  offset: countSchema.optional(),
  limit: countSchema.optional(),
  tags: z.array(textSchema).optional(),
});

const partnerSchema = recordOf<PartnerSaveInput>({
  partnerType: partnerTypeSchema,
  id: idSchema.optional(),
  name: textSchema,
  phone: clearableSchema,
  address: clearableSchema,
  remark: clearableSchema,
  openingAmount: amountSchema.optional(),
});

/** A blank day leaves its end open; the worker refuses what isn't a day. */
const days = { startDay: textSchema.optional(), endDay: textSchema.optional() };
const dayRangeSchema = recordOf<DayRange>(days);

const rankingOptionsSchema = recordOf<RankingOptions>({
  ...days,
  keyword: keywordSchema.optional(),
  sortBy: z.enum(['amount', 'quantity']),
});

export function partnerOperations(
  catalog: CatalogClient,
  session: DesktopSession,
  scheduleSync: () => void,
): Served<PartnerOperations> {
  return {
    listPartners: {
      input: z.tuple([partnerTypeSchema, keywordSchema, listOptionsSchema.optional()]),
      serve: (partnerType, keyword, options) =>
        catalog.run('listPartners', { partnerType, keyword, ...options }),
    },
    savePartner: {
      input: z.tuple([partnerSchema]),
      // The server books what a new customer buys with points or stored value, so it must know him at once.
      serve: (input) => catalog.run('savePartner', { input }).finally(scheduleSync),
    },
    deletePartner: {
      input: z.tuple([partnerTypeSchema, idSchema]),
      serve: (partnerType, id) => catalog.run('deletePartner', { partnerType, id }),
    },
    readPartnerStatement: {
      input: z.tuple([partnerTypeSchema, idSchema, keywordSchema, dayRangeSchema.optional()]),
      serve: (partnerType, partnerId, keyword, range) =>
        catalog.run('readPartnerStatement', { partnerType, partnerId, keyword, ...range }),
    },
    readPartnerProductRanking: {
      input: z.tuple([partnerTypeSchema, idSchema, rankingOptionsSchema]),
      serve: (partnerType, partnerId, options) =>
        catalog.run('readPartnerProductRanking', { partnerType, partnerId, ...options }),
    },
    readPartnerOpeningBalance: {
      input: z.tuple([partnerTypeSchema, idSchema]),
      serve: (partnerType, partnerId) => catalog.run('readPartnerOpeningBalance', { partnerType, partnerId }),
    },
    adjustPartnerOpeningBalance: {
      input: z.tuple([partnerTypeSchema, idSchema, amountSchema]),
      serve: (partnerType, partnerId, targetAmount) =>
        catalog.run('adjustPartnerOpeningBalance', { partnerType, partnerId, targetAmount }),
    },
    reconciliationPreview: {
      input: z.tuple([partnerRefSchema]),
      serve: (partner) => catalog.run('reconciliationPreview', partner),
    },
    reconcilePartner: {
      input: z.tuple([partnerRefSchema]),
      serve: (partner) => catalog.run('reconcilePartner', partner),
    },
    customerWechatBinding: {
      input: z.tuple([z.object({ customerId: idSchema, action: z.enum(['read', 'revoke', 'reopen']) })]),
      serve: (input) => customerWechatBindingInSession(session.createOrgAdminHost(), input),
    },
  };
}
