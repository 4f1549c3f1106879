import type { Database } from '@marwinto/object-store';

interface Lifetime {
  open: boolean;
}

/**
 * Lets several readers see one state of the database. A reader takes a context last, checks it with `assertActive` and
 * runs its queries in `withConsistentRead`: it joins the scope of its caller, or opens one of its own.
 */
export class BusinessReadContext {
  readonly database: Database;
  /** Present only on a context that belongs to a scope. */
  readonly lifetime: Readonly<Lifetime> | undefined;

  constructor(database: Database, lifetime?: Readonly<Lifetime>) {
    this.database = database;
    this.lifetime = lifetime;
  }

  async withConsistentRead<Result>(
    work: (reads: BusinessReadContext) => Result | Promise<Result>,
  ): Promise<Result> {
    if (this.lifetime) {
      if (!this.lifetime.open) throw new Error('Business read context is closed');
      return work(this);
    }
    return this.database.read(async () => {
      const lifetime: Lifetime = { open: true };
      try {
        return await work(new BusinessReadContext(this.database, lifetime));
      } finally {
        lifetime.open = false;
      }
    });
  }

  assertActive(database: Database): void {
    if (database !== this.database) throw new Error('Business read belongs to another database');
    if (!this.lifetime?.open) throw new Error('Business read context is not active or is closed');
  }

  /** Makes a reader that reads inside the open scope. */
  bind<Reader>(create: (database: Database, reads: BusinessReadContext) => Reader): Reader {
    this.assertActive(this.database);
    return create(this.database, this);
  }
}
