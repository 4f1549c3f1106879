import { parseArgs } from 'node:util';
import { type LocalServer, startLocalServer } from './index.ts';

/** What a parent process is told as soon as the server answers. */
export interface ServerReady {
  readonly address: string;
}

const USAGE = `Starts the business server of this machine.

  node apps/local-server/src/main.ts --directory DIRECTORY [--port PORT] [--empty]`;

const { values } = parseArgs({
  options: { directory: { type: 'string' }, port: { type: 'string' }, empty: { type: 'boolean' } },
});

if (values.directory) await run(values.directory);
else fail(USAGE);

async function run(directory: string): Promise<void> {
  let shown = 0;
  const server = await startLocalServer({
    directory,
    port: values.port === undefined ? undefined : Number(values.port),
    empty: values.empty,
    onProgress: (share) => {
      const percent = Math.floor(share * 10) * 10;
      if (percent <= shown) return;
      shown = percent;
      console.log(`正在准备演示店铺 ${percent}%`);
    },
    onLoginCode: ({ phone, code }) => console.log(`手机号 ${phone} 验证码 ${code}`),
  });
  introduce(server);
  const ready: ServerReady = { address: server.address };
  process.send?.(ready);
  endWithOthers(server);
}

function introduce({ address, signIns }: LocalServer): void {
  console.log(`本机业务服务已启动：${address}`);
  console.log('可用以下手机号登录，验证码会显示在这里：');
  for (const { phone, name, role, shops } of signIns) {
    console.log(`  手机号 ${phone}  ${name}（${role}，${shops.join('、')}）`);
  }
}

/** Whoever started the server doesn't have to remember it. */
function endWithOthers(server: LocalServer): void {
  let isEnding = false;
  const end = () => {
    if (isEnding) return;
    isEnding = true;
    server.close().then(
      () => process.exit(),
      (error: unknown) => {
        console.error(error);
        process.exit(1);
      },
    );
  };
  process.once('SIGINT', end).once('SIGTERM', end).once('disconnect', end);
}

function fail(sentence: string): void {
  console.error(sentence);
  process.exitCode = 1;
}
