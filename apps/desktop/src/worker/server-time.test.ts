import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { created, Desk, openServer } from '@marwinto/local-server/testing';
import type { TillState } from '@marwinto/shared/bridge';
import { isClockBehind } from '@marwinto/shared/calendar';
import { expect, it } from 'vitest';
import { openDesktopCatalogSession } from './catalog-session.ts';
import { closeAllSqliteBridges } from './catalog-worker.ts';
import type { SyncTransport } from './messages.ts';

const MONTH_MS = 30 * 24 * 60 * 60 * 1000;

it('finds nothing wrong with the clock here after the server’s was a month ahead for a moment', async () => {
  let aheadMs = 0;
  const server = await openServer({ now: () => Date.now() + aheadMs });
  const owner = await server.signIn();
  aheadMs = MONTH_MS;
  await owner.push(created({ customers: [new Desk(owner).customer('王芳', '13900000001')] }));
  const folder = mkdtempSync(`${tmpdir()}/clock-`);
  process.chdir(folder);
  const { tenantId, userId, shopId } = owner;
  const session = await openDesktopCatalogSession(
    owner.sync as Partial<SyncTransport> as SyncTransport,
    tenantId,
  );
  const readTime = async () => {
    const scope = { online: true, tenantId, userId, shopId, permissions: ['*'] };
    await session.run(scope, { name: 'upload', args: [] });
    const { answer } = await session.run(scope, { name: 'readTill', args: [] });
    return (answer as TillState).timestamp;
  };
  try {
    expect(isClockBehind(await readTime())).toBe(true);
    aheadMs = 0;
    expect(isClockBehind(await readTime())).toBe(false);
  } finally {
    await session.close();
    closeAllSqliteBridges();
    process.chdir(tmpdir());
    rmSync(folder, { recursive: true });
    await server.close();
  }
});
