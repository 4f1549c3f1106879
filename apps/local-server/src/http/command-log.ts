import { createHash } from 'node:crypto';
import { canonicalJsonStringify } from '@marwinto/shared/server-api';
import type { Backend, Writer } from '../backend.ts';
import { Refusal } from './refusal.ts';

export interface Command {
  readonly name: string;
  readonly tenantId: string;
  /** The client's own key of the command, which it repeats when it has had no answer. */
  readonly key: string;
  readonly input: unknown;
}

export interface Outcome {
  readonly data: unknown;
  readonly replayed: boolean;
}

/** Sees to it that a command is carried out once, however often it comes. */
export class CommandLog {
  private readonly backend: Backend;
  private readonly running = new Set<string>();

  constructor(backend: Backend) {
    this.backend = backend;
  }

  async carryOut(
    command: Command,
    {
      writer,
      act,
      beforeActing,
    }: {
      readonly writer: Writer | undefined;
      readonly act: () => unknown;
      readonly beforeActing: (() => Promise<void>) | undefined;
    },
  ): Promise<Outcome> {
    const runningKey = `${command.tenantId} ${command.key}`;
    if (this.running.has(runningKey)) {
      throw new Refusal(409, 'IDEMPOTENCY_IN_PROGRESS', '该操作正在处理中，请稍后再试');
    }
    this.running.add(runningKey);
    try {
      await beforeActing?.();
      return this.backend.write(writer, () => this.recall(command) ?? this.record(command, act()));
    } finally {
      this.running.delete(runningKey);
    }
  }

  private recall({ name, tenantId, key, input }: Command): Outcome | undefined {
    const known = this.backend.database.get(
      'select name, digest, answer from commands where tenant_id = ? and key = ?',
      tenantId,
      key,
    );
    if (!known) return undefined;
    if (known.name !== name || known.digest !== digestOf(input)) {
      throw new Refusal(409, 'IDEMPOTENCY_CONFLICT', '操作编号已用于另一笔交易');
    }
    return { data: JSON.parse(String(known.answer)), replayed: true };
  }

  /** Stores the answer in the transaction of the command's rows, so that there is never the one without the other. */
  private record({ name, tenantId, key, input }: Command, data: unknown): Outcome {
    const { database, now } = this.backend;
    database.run(
      'insert into commands (tenant_id, key, name, digest, answer, done_at) values (?, ?, ?, ?, ?, ?)',
      tenantId,
      key,
      name,
      digestOf(input),
      JSON.stringify(data ?? null),
      now(),
    );
    return { data, replayed: false };
  }
}

function digestOf(input: unknown): string {
  return createHash('sha256').update(canonicalJsonStringify(input)).digest('hex');
}
