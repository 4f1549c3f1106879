import { resolve as absolute } from 'node:path';
import { parseArgs } from 'node:util';
import { isDamage } from '@marwinto/object-store';
import { isDiskFull } from './http/http-server.ts';
import { type LocalServer, startLocalServer } from './index.ts';

/** The message to a parent process as soon as the server answers. */
export interface ServerReady {
  readonly address: string;
}

/** The message to a parent process when the server can't start: there may be no terminal that shows the failure. */
export interface ServerFailure {
  readonly failure: string;
  /** Only the owner can mend the cause. Starting again meanwhile would get in the way. */
  readonly isFinal: boolean;
}

const USAGE = `Starts the business server of this machine.

  node apps/local-server/src/main.ts --directory DIRECTORY [--port PORT] [--empty]`;

const { values } = parseArgs({
  options: { directory: { type: 'string' }, port: { type: 'string' }, empty: { type: 'boolean' } },
});

const directory = values.directory ? absolute(values.directory) : fail(USAGE);
// No other account of this computer may read the shop's books, in whatever folder they lie.
process.umask(0o077);
await run().catch(giveUp);

async function run(): Promise<void> {
  const isOver = untilOthersEnd();
  const parent = process.ppid;
  let shown = 0;
  const server = await startLocalServer({
    directory,
    port: values.port === undefined ? undefined : Number(values.port),
    empty: values.empty,
    onProgress: (share) => {
      // No event is heard meanwhile, so a lost parent is noticed here: the next start needs the directory.
      if (process.ppid !== parent) process.exit();
      const percent = Math.floor(share * 10) * 10;
      if (percent <= shown) return;
      shown = percent;
      console.log(`正在准备演示店铺 ${percent}%`);
    },
    onLoginCode: ({ phone, code }) => console.log(`手机号 ${phone} 验证码 ${code}`),
  });
  introduce(server);
  await tellParent({ address: server.address });
  await isOver;
  await server.close();
  process.exit();
}

function introduce({ address, signIns, isNew }: LocalServer): void {
  console.log(`本机业务服务已启动：${address}`);
  if (values.empty && !isNew) console.log('这里已有店铺，继续使用；--empty 只对新的数据目录有效。');
  console.log('可用以下手机号登录，验证码会显示在这里：');
  for (const { phone, name, role, shops } of signIns) {
    console.log(`  手机号 ${phone}  ${name}（${role}，${shops.join('、')}）`);
  }
}

async function giveUp(error: unknown): Promise<never> {
  if (isDamage(error)) {
    return await end({
      failure: `本机业务数据丢失或损坏，位置是「${directory}」。请退出岚铺，用备份换回这个文件夹再打开；没有备份、要重新开店，就移走这个文件夹再打开`,
      isFinal: true,
    });
  }
  // A plain error is a sentence for whoever starts the server; any other is a fault of the program.
  if (!(error instanceof Error) || error.name !== 'Error') throw error;
  return await end({ failure: isDiskFull(error) ? '磁盘已满' : error.message, isFinal: false });
}

async function end(failure: ServerFailure): Promise<never> {
  await tellParent(failure);
  return fail(failure.failure);
}

/** Waits for a signal, or for the end of the process that has started the server. */
function untilOthersEnd(): Promise<void> {
  return new Promise((resolve) => {
    for (const event of ['SIGINT', 'SIGTERM', 'disconnect']) process.once(event, () => resolve());
  });
}

async function tellParent(message: ServerReady | ServerFailure): Promise<void> {
  if (!process.connected) return;
  await new Promise((sent) => process.send?.(message, undefined, undefined, sent));
}

function fail(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}
