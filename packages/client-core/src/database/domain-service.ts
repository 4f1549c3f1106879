import {
  type AnyRow,
  type Clause,
  type Collection,
  type Database,
  eq,
  type Model,
  type ModelClass,
  type Query,
} from '@marwinto/object-store';
import { matchesPermission } from '@marwinto/shared/access';
import { createLogger, type Logger } from '../diagnostics/index.ts';

type TenantRow = AnyRow & { tenant_id: string; is_deleted: boolean };

/** The base of the services of the catalogue, the search and the reports. */
export class BaseDomainService {
  protected readonly database: Database;
  protected readonly logger: Logger;

  constructor(database: Database, moduleName = 'BaseDomainService') {
    this.database = database;
    this.logger = createLogger(moduleName);
  }

  protected assertPermission(userPermissions: readonly string[], required: string): void {
    if (matchesPermission(userPermissions, required)) return;
    this.logger.error(`Permission denied: ${required}`);
    throw new Error(`权限不足：需要 ${required} 权限`);
  }

  protected createTenantQuery<M extends Model<TenantRow>>(
    model: ModelClass<M>,
    tenantId: string,
    ...clauses: readonly Clause<M['raw']>[]
  ): Query<M> {
    return this.collectionOf(model).query(eq('tenant_id', tenantId), eq('is_deleted', false), ...clauses);
  }

  protected collectionOf<M extends Model>(model: ModelClass<M>): Collection<M> {
    return this.database.collection(model);
  }
}
