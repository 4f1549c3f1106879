import { parseArgs } from 'node:util';
import { type LocalServer, startLocalServer } from './index.ts';

/** What a parent process is told as soon as the server answers. */
export interface ServerReady {
  readonly address: string;
}

/** What it is told when the server can't start: it may have no terminal. */
export interface ServerFailure {
  readonly failure: string;
}

const USAGE = `Starts the business server of this machine.

  node apps/local-server/src/main.ts --directory DIRECTORY [--port PORT] [--empty]`;

const { values } = parseArgs({
  options: { directory: { type: 'string' }, port: { type: 'string' }, empty: { type: 'boolean' } },
});

if (!values.directory) fail(USAGE);
// The books of the shop are nobody else's on this computer, in whatever folder they lie.
process.umask(0o077);
try {
  await run(values.directory);
} catch (error) {
  // A plain error is a sentence for whoever starts the server; any other is a fault of the program.
  if (!(error instanceof Error) || error.name !== 'Error') throw error;
  await tellParent({ failure: error.message });
  fail(error.message);
}

async function run(directory: string): Promise<void> {
  const isOver = untilOthersEnd();
  const parent = process.ppid;
  let shown = 0;
  const server = await startLocalServer({
    directory,
    port: values.port === undefined ? undefined : Number(values.port),
    empty: values.empty,
    onProgress: (share) => {
      // Nothing else is heard meanwhile, and whoever starts the application again needs the directory.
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

/** Whoever started the server doesn't have to remember it. */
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
