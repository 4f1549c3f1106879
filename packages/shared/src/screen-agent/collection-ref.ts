import { z } from 'zod';

/** One list of a document screen. */
export const screenAgentCollectionRefSchema = z.enum([
  'salesExchangeReturn',
  'salesExchangeOut',
  'purchaseReturn',
  'inventoryCheck',
  'inventoryTransfer',
]);
export type ScreenAgentCollectionRef = z.infer<typeof screenAgentCollectionRefSchema>;
