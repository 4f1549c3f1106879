/*
 * Checks and forwards the listing, creation, change and deletion of dictionary entries. One set of
 * fields serves both creation and change, and the type of an entry goes along with every
 * operation.
 */
import {
  DICTIONARY_TYPES,
  type MasterDataInput,
  type MasterDataOperations,
  type MasterDataUpdate,
} from '@marwinto/shared/bridge';
import { z } from 'zod';
import type { CatalogClient } from './catalog-client.ts';
import { amountSchema, idSchema, textSchema } from './inputs.ts';
import { recordOf, type Served } from './operation.ts';

const typeSchema = z.enum(DICTIONARY_TYPES);
/**
 * Missing and null both pass and stay distinct: { color: null } arrives with its null, while {}
 * arrives without the key.
 */
const clearableSchema = textSchema.nullable().optional();

/**
 * The update adds only an id to these, so it too must carry type and name, even if just the colour
 * changes. The axis labels come as a pair or not at all.
 */
const fields = {
  type: typeSchema,
  name: textSchema,
  sortOrder: amountSchema.optional(),
  hexCode: clearableSchema,
  color: clearableSchema,
  description: clearableSchema,
  specAxisLabels: z.object({ color: textSchema, size: textSchema }).optional(),
};

export function masterDataOperations(catalog: CatalogClient): Served<MasterDataOperations> {
  return {
    listMasterData: {
      input: z.tuple([typeSchema]),
      serve: (dataType) => catalog.run('listMasterData', { dataType }),
    },
    createMasterData: {
      input: z.tuple([recordOf<MasterDataInput>(fields)]),
      serve: (input) => catalog.run('createMasterData', { input }),
    },
    updateMasterData: {
      input: z.tuple([recordOf<MasterDataUpdate>({ id: idSchema, ...fields })]),
      serve: (input) => catalog.run('updateMasterData', { input }),
    },
    deleteMasterData: {
      input: z.tuple([typeSchema, idSchema]),
      serve: (dataType, id) => catalog.run('deleteMasterData', { dataType, id }),
    },
  };
}
