import { z } from 'zod';
import type {
  PurchaseImageInput,
  PurchaseImageMatch,
  PurchaseImageRow,
  RecognitionInput,
  RecognizedDocumentRow,
} from '../recognition.ts';
import { amountSchema, textSchema } from './inputs.ts';
import { recordOf } from './record.ts';
import { byShell, longRead } from './row.ts';

const photographSchema = recordOf<RecognitionInput>({
  scene: z.enum(['sales', 'purchase']),
  image: textSchema,
});

const unitSchema = textSchema.nullable().optional();

const notedSchema = recordOf<PurchaseImageInput>({
  supplierId: textSchema,
  rows: z.array(
    recordOf<PurchaseImageRow>({
      code: textSchema,
      unitPrice: amountSchema.nullable().optional(),
      rawQuantity: amountSchema.nullable().optional(),
      rawUnit: unitSchema,
      rawPriceUnit: unitSchema,
    }),
  ),
});

export const RECOGNITION_OPERATIONS = {
  recognizeDocument: byShell<(input: RecognitionInput) => readonly RecognizedDocumentRow[]>(
    z.tuple([photographSchema]),
  ),
  matchPurchaseImage: longRead<(input: PurchaseImageInput) => PurchaseImageMatch>(z.tuple([notedSchema])),
};
