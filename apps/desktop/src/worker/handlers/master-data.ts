import {
  createMasterDataEntryAdmin,
  deleteMasterDataEntryAdmin,
  listMasterDataEntriesAdmin,
  updateMasterDataEntryAdmin,
} from '@marwinto/client-core/master-data';
import type { MASTER_DATA_OPERATIONS } from '@marwinto/shared/bridge';
import type { FamilyHandlers, HandlerDeps } from './family.ts';

/** The lists that products are described with. */
export function createMasterDataHandlers({ database, runtime }: HandlerDeps) {
  return {
    listMasterData: (scope, dataType) => ({
      items: listMasterDataEntriesAdmin(database, scope, dataType),
    }),
    createMasterData: (scope, input) => createMasterDataEntryAdmin(runtime.masterData, scope, input),
    async updateMasterData(scope, input) {
      await updateMasterDataEntryAdmin(runtime.masterData, scope, input);
      return { ok: true };
    },
    async deleteMasterData(scope, type, id) {
      await deleteMasterDataEntryAdmin(runtime.masterData, scope, { type, id });
      return { ok: true };
    },
  } satisfies FamilyHandlers<typeof MASTER_DATA_OPERATIONS>;
}
