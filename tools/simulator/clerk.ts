import type { ActionAnswer, ActionArguments, ActionName } from '@marwinto/shared/bridge';
import type { Random } from '../shop/random.ts';
import type { Diary } from './diary.ts';
import type { Till } from './till.ts';

/** A failure that no user should ever see. */
export class UnexpectedFailure extends Error {
  override readonly name = 'UnexpectedFailure';
}

export type Attempt<Answer> =
  | { readonly kind: 'done'; readonly answer: Answer }
  /** The application says why not. */
  | { readonly kind: 'refused'; readonly message: string }
  /** The program ended in the middle of it. */
  | { readonly kind: 'killed' };

const CHINESE = /[\u4e00-\u9fff]/;
const OF_THE_LINE = /fetch failed|terminated|is not valid JSON|CATALOG_CURSOR_EXPIRED/;

/** The versions whose files the program still takes over. */
const OLDER_VERSIONS = [25, 26, 27];

/** A user at a till. */
export class Clerk {
  readonly till: Till;
  readonly random: Random;
  readonly diary: Diary;
  /** The chance that the program is killed during an action. */
  mortality = 0;

  constructor(till: Till, random: Random, diary: Diary) {
    this.till = till;
    this.random = random;
    this.diary = diary;
  }

  do<Name extends ActionName>(
    name: Name,
    ...args: ActionArguments<Name>
  ): Promise<Attempt<ActionAnswer<Name>>> {
    return this.try(`${name} ${JSON.stringify(args)}`, () => this.till.run(name, ...args));
  }

  async try<Answer>(described: string, work: () => Promise<Answer>): Promise<Attempt<Answer>> {
    const attempt = await this.attempt(described, work);
    this.diary.watch(this.till);
    return attempt;
  }

  private async attempt<Answer>(described: string, work: () => Promise<Answer>): Promise<Attempt<Answer>> {
    const { till, random, diary } = this;
    const { storage } = till;
    if (storage && random.chance(this.mortality)) storage.writesLeft = random.between(0, 12);
    try {
      const answer = await work();
      if (storage?.isDead) return await this.restart(described);
      if (storage) storage.writesLeft = Number.POSITIVE_INFINITY;
      diary.note(till.name, described);
      return { kind: 'done', answer };
    } catch (error) {
      if (storage?.isDead) return await this.restart(described);
      if (storage) storage.writesLeft = Number.POSITIVE_INFINITY;
      const { message } = error as Error;
      diary.note(till.name, `${described} → ${message}`);
      if (message === 'CATALOG_CURSOR_EXPIRED') await till.startAnew();
      if (CHINESE.test(message) || OF_THE_LINE.test(message)) return { kind: 'refused', message };
      throw new UnexpectedFailure(`${till.name}: ${described} fails with: ${message}`, { cause: error });
    }
  }

  /** Picks one of the till's rows, mostly an early one, so that several users get in each other's way. */
  pick<Row extends object>(sql: string, ...params: readonly (string | number)[]): Row | undefined {
    const rows = this.till.rows<Row>(sql, ...params);
    return rows.length > 0 ? this.random.pickEarly(rows) : undefined;
  }

  /** Restarts the till with its file as an older program leaves it. */
  async useOlderProgram(): Promise<void> {
    const version = this.random.pick(OLDER_VERSIONS);
    this.diary.note(this.till.name, `uses version ${version}`);
    await this.till.restartWithOlderFile(version, this.random);
  }

  private async restart(during: string): Promise<{ readonly kind: 'killed' }> {
    this.diary.note(this.till.name, `${during} → killed`);
    if (this.random.chance(0.3)) await this.useOlderProgram();
    else await this.till.restart();
    return { kind: 'killed' };
  }
}
