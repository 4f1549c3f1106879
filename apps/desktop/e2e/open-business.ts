import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { createHome, removeHome } from './application.ts';
import { BusinessServer } from './business-server.ts';
import { MortalTill } from './mortal-till.ts';
import { PATIENCE_MS, User } from './user.ts';

/** The first two users of the demo business. */
export const OWNER = '13800000001';
export const CLERK = '13800000002';

export interface OpenBusiness {
  readonly home: string;
  readonly server: BusinessServer;
  readonly till: MortalTill;
  readonly page: Page;
  readonly user: User;
  /** Kills the whole application, as a power cut does, and starts it again. */
  losePower(): Promise<Pick<OpenBusiness, 'page' | 'user'>>;
  end(): Promise<void>;
}

/** A business with a server of its own and a till at its home screen, where the owner is signed in. */
export async function openBusiness(
  options?: Parameters<typeof BusinessServer.start>[1],
): Promise<OpenBusiness> {
  const home = createHome();
  const server = await BusinessServer.start(join(home, 'lanpu', 'local-server'), options);
  const till = new MortalTill(home, server.address);
  const start = async () => {
    await till.start();
    till.page.setDefaultTimeout(PATIENCE_MS);
    return { page: till.page, user: new User(till.page) };
  };
  const end = async () => {
    till.destroy();
    await server.close();
    removeHome(home);
  };
  try {
    const { page, user } = await start();
    await user.signIn(OWNER, server);
    return {
      home,
      server,
      till,
      page,
      user,
      end,
      async losePower() {
        await till.kill('computer');
        const restarted = await start();
        await restarted.page.getByRole('region', { name: '首页销售预览' }).first().waitFor();
        return restarted;
      },
    };
  } catch (error) {
    await end();
    throw error;
  }
}
