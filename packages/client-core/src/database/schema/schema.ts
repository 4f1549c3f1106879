import type { Schema, SchemaSqlKind } from '@marwinto/object-store';
import { MOBILE_DB_SCHEMA_VERSION } from '@marwinto/shared/tenant';
import { DEFAULT_STATISTICS_SQL } from './default-statistics.ts';
import {
  appendCompositeIndexSql,
  CANCELLATION_INDEX_CREATE_SQL,
  DOCUMENT_SEARCH_INDEX_CREATE_SQL,
} from './indexes.ts';
import { MOBILE_MODEL_CLASSES } from './registry.ts';

/**
 * Adds to a new database what the store can't know: the composite indexes and the statistics to choose them by. The
 * store's own requests to drop or recreate all indexes are left without effect: only the first pull holds indexes back,
 * and it does so itself.
 */
export function mobileSchemaUnsafeSql(sql: string, kind: SchemaSqlKind): string {
  if (kind !== 'setup') return '';
  return [
    appendCompositeIndexSql(sql, kind),
    ...CANCELLATION_INDEX_CREATE_SQL,
    ...DOCUMENT_SEARCH_INDEX_CREATE_SQL,
    DEFAULT_STATISTICS_SQL,
  ].join('');
}

export const schema: Schema = {
  version: MOBILE_DB_SCHEMA_VERSION,
  tables: MOBILE_MODEL_CLASSES.map(({ table }) => table),
  extraSql: mobileSchemaUnsafeSql,
};
