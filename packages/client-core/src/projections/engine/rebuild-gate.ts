import type { Database } from '@marwinto/object-store';
import type { ProjectionKind } from '../../database/index.ts';

/** Lets one rebuild of a projection run at a time, in the order of asking. */
export class ProjectionRebuildGate {
  private lastRun: Promise<unknown> = Promise.resolve();
  private waitingRun: Promise<void> | undefined;
  private waiting = 0;

  /** Whether another run waits for the current one. */
  get isAwaited(): boolean {
    return this.waiting > 0;
  }

  runExclusive<Result>(run: () => Result | Promise<Result>): Promise<Result> {
    this.waiting++;
    const result = this.lastRun.then(() => {
      this.waiting--;
      return run();
    });
    this.lastRun = result.catch(() => undefined);
    return result;
  }

  /** For runs that all do the same: a call that comes while one waits for its turn shares that one. */
  runCoalesced(run: () => Promise<void>): Promise<void> {
    this.waitingRun ??= this.runExclusive(() => {
      this.waitingRun = undefined;
      return run();
    });
    return this.waitingRun;
  }
}

type Gates = Readonly<Record<ProjectionKind, ProjectionRebuildGate>>;

const gatesOfDatabases = new WeakMap<Database, Gates>();

export function projectionRebuildGates(database: Database): Gates {
  const known = gatesOfDatabases.get(database);
  if (known) return known;
  const gates = { inventory: new ProjectionRebuildGate(), partnerAccount: new ProjectionRebuildGate() };
  gatesOfDatabases.set(database, gates);
  return gates;
}

/** Waits for the rebuilds that run, and holds off all others of the database until the answered function is called. */
export async function pauseProjectionRebuilds(database: Database): Promise<() => void> {
  const { promise: released, resolve: release } = Promise.withResolvers<void>();
  const pauses = Object.values(projectionRebuildGates(database)).map(
    (gate) =>
      new Promise<void>((begin) => {
        void gate.runExclusive(() => {
          begin();
          return released;
        });
      }),
  );
  await Promise.all(pauses);
  return release;
}
