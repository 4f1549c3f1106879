import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { findWorker, type RunningApplication, startApplication } from './application.ts';

/**
 * The parts that can be killed: the process that owns the database, the one that owns the window, the window itself, or
 * all at once. Those that are left still end what they have begun.
 */
export type TillPart = 'worker' | 'shell' | 'browser' | 'computer';

const END_LIMIT_MS = 10_000;

/** The application on one computer, which can be killed and started again. */
export class MortalTill {
  private readonly home: string;
  private readonly serverAddress: string;
  private application: RunningApplication | undefined;

  constructor(home: string, serverAddress: string) {
    this.home = home;
    this.serverAddress = serverAddress;
  }

  get page(): Page {
    return this.running.page;
  }

  async start(): Promise<void> {
    this.application = await startApplication(this.home, '--server', this.serverAddress);
  }

  /** Kills a part at once. It can be started again as soon as this resolves. */
  async kill(part: TillPart): Promise<void> {
    const { running } = this;
    if (part === 'worker') return end(findWorker(running));
    const shell = Number(running.process.pid);
    const all = [shell, ...descendantsOf(shell)];
    const victims = { shell: [shell], browser: all.filter(isBrowser), computer: all };
    victims[part].forEach(end);
    const limit = Date.now() + END_LIMIT_MS;
    while (all.some(isRunning)) {
      if (Date.now() > limit) throw new Error(`The ${part} is dead, but not all of the application`);
      await sleep(10);
    }
  }

  async close(): Promise<void> {
    await this.running.close();
  }

  /** Ends and removes everything, whatever state the test has ended in. */
  destroy(): void {
    const shell = this.application?.process.pid;
    if (shell) [...descendantsOf(shell), shell].forEach(end);
  }

  private get running(): RunningApplication {
    if (!this.application) throw new Error('The till was never started');
    return this.application;
  }
}

function end(process_: number): void {
  try {
    process.kill(process_, 'SIGKILL');
  } catch {
    // The process has ended by itself.
  }
}

function isBrowser(id: number): boolean {
  return readState(id)?.name.startsWith('chrom') ?? false;
}

function isRunning(id: number): boolean {
  const state = readState(id);
  return state !== undefined && state.letter !== 'Z';
}

function descendantsOf(id: number): number[] {
  const parents = readdirSync('/proc')
    .map(Number)
    .flatMap((child) => {
      const parent = Number.isNaN(child) ? undefined : readState(child)?.parent;
      return parent === undefined ? [] : [{ child, parent }];
    });
  const childrenOf = (of: number): number[] =>
    parents.filter(({ parent }) => parent === of).flatMap(({ child }) => [child, ...childrenOf(child)]);
  return childrenOf(id);
}

interface ProcessState {
  readonly name: string;
  readonly letter: string;
  readonly parent: number;
}

function readState(id: number): ProcessState | undefined {
  try {
    const stat = readFileSync(`/proc/${id}/stat`, 'utf8');
    const [, name = '', letter = '', parent] = /\((.*)\) (\S) (\d+)/s.exec(stat) ?? [];
    return { name, letter, parent: Number(parent) };
  } catch {
    return undefined;
  }
}
