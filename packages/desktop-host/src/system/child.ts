import { fork } from 'node:child_process';

/** A program of ours in a process of its own, with a channel for plain messages. */
export interface Child {
  /** Throws when the process has ended. */
  postMessage(message: object): void;
  kill(): void;
  onMessage(listener: (message: unknown) => void): void;
  /** Called once; without a code when the process couldn't start or was killed. */
  onExit(listener: (code: number | null) => void): void;
}

/**
 * The program receives messages by `process.on('message')` and answers by `process.send`. The channel closes
 * when this process ends, however it ends, and a program that waits for nothing else ends with it.
 */
export function startChild(program: string, args: readonly string[], directory: string): Child {
  const child = fork(program, args, { cwd: directory });
  // A failure to start or to deliver a message shows in the exit, which is what callers wait for.
  child.on('error', () => undefined);
  // Windows leaves the channel open for a moment after the process has ended.
  const isReachable = () => child.connected && child.exitCode === null && child.signalCode === null;
  return {
    postMessage(message) {
      if (!isReachable()) throw new Error(`${program} has ended`);
      child.send(message);
    },
    kill: () => void child.kill('SIGKILL'),
    onMessage: (listener) => void child.on('message', listener),
    onExit(listener) {
      const report = (code: number | null): void => {
        child.off('exit', report);
        child.off('error', onError);
        listener(code);
      };
      const onError = (): void => {
        if (child.pid === undefined) report(null);
      };
      child.on('exit', report);
      child.on('error', onError);
    },
  };
}
