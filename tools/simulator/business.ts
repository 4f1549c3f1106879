import { copyFileSync, existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import {
  type FaultPlan,
  faultsBySeed,
  type LocalServer,
  type LocalServerOptions,
  startLocalServer,
} from '@marwinto/local-server';
import { DEFAULT_RETAIL_POINTS_RULES } from '@marwinto/shared/tenant';
import type { Random } from '../shop/random.ts';
import type { Diary } from './diary.ts';
import { Line } from './line.ts';
import { withClockError } from './take-over.ts';
import { Till } from './till.ts';
import type { SimulatedTime } from './time.ts';

export interface World {
  readonly seed: number;
  readonly time: SimulatedTime;
  readonly random: Random;
  readonly diary: Diary;
  /** Everybody sells in the same seconds, and draws the same numbers. */
  readonly isUnlucky: boolean;
  /** The folder of all files. */
  readonly directory: string;
}

const MINUTE = 60_000;
const MOST_ATTEMPTS = 50;
const STAFF = [
  { phone: '13800000002', name: '小王', role: 'clerk' },
  { phone: '13800000003', name: '老周', role: 'stock_keeper' },
  { phone: '13800000004', name: '小李', role: 'owner' },
] as const;

interface NewTill {
  readonly name: string;
  /** The phone number of the user who signs in. */
  readonly phone: string;
  /** The user works in the second shop of the own list. */
  readonly isElsewhere?: boolean;
  readonly faults?: FaultPlan;
}

/** A server, the machines that work with it and the people who sign in to them. */
export class Business {
  readonly tills: Till[] = [];
  /** The errors of the server itself. */
  readonly serverErrors: string[] = [];
  private readonly world: World;
  private readonly lines = new Map<string, Line>();
  private readonly codes: string[] = [];
  private serverOptions: LocalServerOptions | undefined;
  private server: LocalServer | undefined;
  private copiedAt = 0;
  /** The tills that have pushed something since the server's files were copied. */
  private readonly pushedSinceCopy = new Set<string>();

  constructor(world: World) {
    this.world = world;
  }

  async open(): Promise<void> {
    const { time, random, directory } = this.world;
    this.serverOptions = {
      directory,
      empty: true,
      now: () => time.now,
      randomBytes: (size) => crypto.getRandomValues(new Uint8Array(size)),
      onLoginCode: ({ code }) => this.codes.push(code),
      onError: (error) =>
        this.serverErrors.push(error instanceof Error ? String(error.stack) : String(error)),
      pageSize: random.pick([7, 50, 1000]),
    };
    this.server = await startLocalServer(this.serverOptions);
    globalThis.fetch = async (url, init = {}) => {
      const line = this.lines.get(new Headers(init.headers).get('x-device-id') ?? '');
      if (!line) throw new Error('An unknown machine sends a request');
      return line.send(url as URL, init);
    };
  }

  /** Opens the owner's till, from which everything is set up, and then those of the staff. */
  async openTills(): Promise<void> {
    const { random } = this.world;
    const owner = await this.openTill({ name: 'a', phone: this.server?.signIns[0]?.phone ?? '' });
    await this.hire(owner);
    for (const [index, name] of ['b', 'c'].slice(0, random.between(1, 2)).entries()) {
      const { phone } = random.pickLate(STAFF);
      await this.openTill({ name, phone, isElsewhere: index === 1 && random.chance(0.5) });
    }
  }

  private async hire(owner: Till): Promise<void> {
    const { random } = this.world;
    const { orgApi, settingsApi } = owner.clients;
    await owner.do(async () => {
      const { shopId } = owner.scope;
      const branch = (await orgApi.createShop({ name: '分店' })) as { readonly id: string };
      const roles = await orgApi.listRoles();
      for (const { phone, name, role } of STAFF) {
        const roleId = roles.find(({ code }) => code === role)?.id ?? '';
        const shopRoles = [shopId, branch.id].map((id) => ({ shopId: id, roleId, isDefault: id === shopId }));
        await orgApi.addStaff({ phone, name, shopRoles });
      }
      if (random.chance(0.3)) {
        await settingsApi.patchSection('retail-settlement', { enabled: true });
        await settingsApi.patchSection('retail-points', {
          ...DEFAULT_RETAIL_POINTS_RULES,
          enabled: random.chance(0.7),
        });
      }
    });
  }

  /** Opens a till that has to pull all of the day before it, over a bad line. */
  async openLateTill(): Promise<void> {
    const { seed } = this.world;
    await this.openTill({ name: 'd', phone: STAFF[2].phone, faults: faultsBySeed(seed, 0.3) });
  }

  /** The owner takes rights away from somebody who may be about to use them. */
  async demote(phone: string): Promise<void> {
    const [owner] = this.tills;
    if (!owner?.line.isOnline) return;
    const { orgApi } = owner.clients;
    await owner.do(async () => {
      const [staff, roles] = [await orgApi.listStaff(), await orgApi.listRoles()];
      const person = staff.find((each) => each.phone === phone);
      const roleId = roles.find(({ code }) => code === 'clerk')?.id ?? '';
      const shopRoles = person?.shops.map(({ id: shopId, isDefault }) => ({ shopId, roleId, isDefault }));
      if (person && shopRoles) await orgApi.updateStaffShopRoles(person.id, shopRoles);
    });
  }

  keepCopy(): void {
    // The server's stamps run ahead of the clock where it writes much at once.
    this.copiedAt = this.world.time.now + MINUTE;
    this.pushedSinceCopy.clear();
    for (const file of this.serverFiles()) copyFileSync(file, `${file}.copy`);
  }

  /**
   * A till learns from the place where it has stopped that the server has lost something. One that has pushed or stored
   * later rows and not noted their place yet would keep them.
   */
  get canBeSetBack(): boolean {
    return this.tills.every((till) => {
      const { lastPulledAt, hasLaterRows } = till.readPlace();
      return lastPulledAt > this.copiedAt || !(hasLaterRows || this.pushedSinceCopy.has(till.name));
    });
  }

  /** The server's disk has broken: it goes on with the copy, and knows nothing of what came after it. */
  async setBack(): Promise<void> {
    const { serverOptions, server, world } = this;
    if (!serverOptions || !server) throw new Error('The server is not there yet');
    for (const line of this.lines.values()) line.breakOff();
    const replace = async () => {
      await server.close();
      for (const file of this.serverFiles()) rmSync(file);
      for (const file of this.serverFiles('.copy')) copyFileSync(file, file.replace(/\.copy$/, ''));
      this.server = await withClockError(0, () => startLocalServer(serverOptions));
    };
    await world.time.standStill(replace());
    world.diary.note('all', 'the server is set back');
    world.diary.forget(({ till, name }) =>
      this.tills.some((each) => each.name === till && each.isWaitingFor(name)),
    );
  }

  /** The files of the server's database. Nobody writes while they are copied, so they belong together. */
  private serverFiles(suffix = ''): readonly string[] {
    const { directory } = this.world;
    return ['server.db', 'server.db-wal'].map((name) => join(directory, name + suffix)).filter(existsSync);
  }

  private async openTill({ name, phone, isElsewhere, faults }: NewTill): Promise<Till> {
    const { time, random, directory, isUnlucky } = this.world;
    const { server } = this;
    if (!server) throw new Error('The server is not there yet');
    const answer: LocalServer['answer'] = (...request) => (this.server ?? server).answer(...request);
    const line = new Line({ answer }, time, random);
    line.onAnswer = (path, sent, answered) => {
      if (!path.endsWith('/push')) return;
      this.pushedSinceCopy.add(name);
      this.world.diary.notePush(sent, answered);
    };
    this.lines.set(name, line);
    const clockError = isUnlucky ? 0 : random.pick([0, 0, -90_000, 45_000, 26 * 60 * MINUTE]);
    const file = join(directory, `${name}.db`);
    const till = new Till({ deviceId: name, file, line, clockError, serverAddress: server.address });
    await till.do(async () => {
      await till.signIn(phone, () => this.codes.at(-1) ?? '', isElsewhere);
      if (faults) line.faults = faults;
      await till.start();
      this.tills.push(till);
      await this.fill(till);
    });
    return till;
  }

  /** Synchronises a new till for the first time. Whatever cuts an attempt off, the next one goes on there. */
  private async fill(till: Till): Promise<void> {
    const { random } = this.world;
    const isDoomed = random.chance(0.5);
    for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
      const isKilled = isDoomed && random.chance(0.7);
      if (till.storage && isKilled) till.storage.writesLeft = random.between(0, 50);
      const isFilled = await till.isFilled();
      if (isFilled && !isKilled) return;
      await till.restart();
    }
    throw new Error(`${till.name} never gets through its first synchronisation`);
  }

  async close(): Promise<void> {
    for (const till of this.tills) await till.stop();
    await this.server?.close();
  }
}
