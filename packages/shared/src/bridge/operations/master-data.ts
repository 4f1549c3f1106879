import { z } from 'zod';
import {
  DICTIONARY_TYPES,
  type DictionaryType,
  type MasterDataEntry,
  type MasterDataInput,
  type MasterDataUpdate,
} from '../master-data.ts';
import { amountSchema, idSchema, textSchema } from './inputs.ts';
import { recordOf } from './record.ts';
import { read, write } from './row.ts';

const typeSchema = z.enum(DICTIONARY_TYPES);
const clearableSchema = textSchema.nullable().optional();

const fields = {
  type: typeSchema,
  name: textSchema,
  sortOrder: amountSchema.optional(),
  hexCode: clearableSchema,
  color: clearableSchema,
  description: clearableSchema,
  specAxisLabels: z.object({ color: textSchema, size: textSchema }).optional(),
};

export const MASTER_DATA_OPERATIONS = {
  listMasterData: read<(type: DictionaryType) => { readonly items: readonly MasterDataEntry[] }>(
    z.tuple([typeSchema]),
  ),
  createMasterData: write<(input: MasterDataInput) => { readonly id: string }>(
    z.tuple([recordOf<MasterDataInput>(fields)]),
  ),
  updateMasterData: write<(input: MasterDataUpdate) => { readonly ok: true }>(
    z.tuple([recordOf<MasterDataUpdate>({ id: idSchema, ...fields })]),
  ),
  deleteMasterData: write<(type: DictionaryType, id: string) => { readonly ok: true }>(
    z.tuple([typeSchema, idSchema]),
  ),
};
