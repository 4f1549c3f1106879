import { Random } from '../shop/random.ts';
import type { Business, World } from './business.ts';

const MINUTE = 60_000;

/**
 * Lets some days have slow lines that break, or a server that goes on with the copy of the morning. The draws come from
 * a source of their own, so that the other days stay as they are. Tells when the server is through.
 */
export async function prepareMisfortune(
  { seed, time }: World,
  business: Business,
  closing: number,
): Promise<{ readonly serverIsThrough: Promise<void> }> {
  const random = new Random(-seed);
  const { tills } = business;
  const losesServer = random.chance(0.15);
  if (losesServer) {
    for (const till of tills) await till.do(() => till.run('sync'));
    business.keepCopy();
  }
  if (random.chance(0.15)) void haveBadLines();
  return { serverIsThrough: losesServer ? loseServer() : Promise.resolve() };

  async function haveBadLines(): Promise<void> {
    for (const { line } of tills) line.bytesPerMs = random.pick([4, 32]);
    for (;;) {
      await time.sleep(random.between(MINUTE / 12, 2 * MINUTE));
      if (time.now >= closing) return;
      random.pick(tills).line.breakOff();
    }
  }

  async function loseServer(): Promise<void> {
    await time.sleep(random.between(60, 110) * MINUTE);
    // People begin something every five minutes, so nobody is in the middle of it then.
    await time.sleep(7.5 * MINUTE - (time.now % (5 * MINUTE)));
    while (time.now < closing && !business.canBeSetBack) await time.sleep(5 * MINUTE);
    if (time.now < closing) await business.setBack();
  }
}
