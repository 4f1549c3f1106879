import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { type Child, startChild } from './child.ts';

const directory = realpathSync(mkdtempSync(join(tmpdir(), 'child-')));
afterAll(() => rmSync(directory, { recursive: true, force: true }));

const program = join(directory, 'program.mjs');
writeFileSync(
  program,
  `process.on('message', (message) => {
    if (message.exit !== undefined) process.exit(message.exit);
    process.send({ message, args: process.argv.slice(2), directory: process.cwd() });
  });`,
);

const messageOf = (child: Child) => new Promise((resolve) => child.onMessage(resolve));
const exitOf = (child: Child) => new Promise((resolve) => child.onExit(resolve));

it('exchanges messages with a program in its folder until it exits', async () => {
  const child = startChild(program, ['23', 'report'], directory);
  child.postMessage({ kind: 'run' });
  expect(await messageOf(child)).toEqual({ message: { kind: 'run' }, args: ['23', 'report'], directory });
  child.postMessage({ exit: 3 });
  expect(await exitOf(child)).toBe(3);
  expect(() => child.postMessage({ kind: 'run' })).toThrow('has ended');
});

it('reports a program that was killed or could not start', async () => {
  const killed = startChild(program, [], directory);
  killed.kill();
  expect(await exitOf(killed)).toBe(null);
  expect(await exitOf(startChild(program, [], join(directory, 'missing')))).toBe(null);
});
