import { buffer } from 'node:stream/consumers';
import { listQueues, Spooler, SpoolerError } from '@marwinto/desktop-host/spooler';
import { codeOfRefusal, faultOfQueue, stateOfQueue } from './queue-state.ts';

// A process of its own: a spooler that hangs can be given up.

const TITLE = '岚铺小票';

const [argument = ''] = process.argv.slice(2);
try {
  if (argument === '--list') {
    process.stdout.write(JSON.stringify(listQueues().map((queue) => ({ ...queue, ...stateOfQueue(queue) }))));
  } else {
    print(argument, await buffer(process.stdin));
  }
} catch (error) {
  if (!(error instanceof SpoolerError)) throw error;
  refuse(`${codeOfRefusal(error.call)}:${error.code}`);
}

function print(queue: string, bytes: Uint8Array): void {
  using spooler = new Spooler(queue);
  const fault = faultOfQueue(spooler.read());
  if (fault === undefined) spooler.sendRaw(TITLE, bytes);
  else refuse(fault);
}

function refuse(reason: string): void {
  process.stderr.write(reason);
  process.exitCode = 1;
}
