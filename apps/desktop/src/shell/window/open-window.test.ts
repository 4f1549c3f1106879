import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { DesktopHost } from '@marwinto/desktop-host';
import { afterAll, expect, it, onTestFinished, vi } from 'vitest';
import { openWindow } from './open-window.ts';

const eventually = <T>(check: () => T | Promise<T>) => vi.waitFor(check, { timeout: 10_000, interval: 10 });

const directory = mkdtempSync(join(tmpdir(), 'open-window-'));
const dataDirectory = join(directory, 'data');
const stateFile = join(dataDirectory, 'window-state.json');
const pageFile = join(directory, 'index.html');
const probeFile = join(directory, 'probe.mjs');

mkdirSync(dataDirectory);
writeFileSync(pageFile, '<!doctype html><title>岚铺</title><p>页面</p><script src="/page.js"></script>');
writeFileSync(
  join(directory, 'page.js'),
  `desktop.on('open link', async (url) => desktop.send('link', await desktop.request('open-external-url', url)));
  desktop.on('drafts', async (flag) => {
    await desktop.request('desktop-dirty-drafts', flag);
    close();
  });
  desktop.on('picture', async (src) => {
    const isShown = Object.assign(new Image(), { src }).decode().then(() => true, () => false);
    desktop.send('picture', src, await isShown);
  });
  desktop.on('focus', () => desktop.send('focus', document.activeElement.localName));
  desktop.send('ready');`,
);

afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(directory, { recursive: true, force: true, maxRetries: 5 });
});

async function start(sessionTakesMs = 0) {
  const opened = Promise.withResolvers<DesktopHost>();
  const exitCode = openWindow({
    dataDirectory,
    pageFile,
    probeFile,
    headless: true,
    args: [],
    async connectSession(window, file) {
      await sleep(sessionTakesMs);
      expect(file).toBe(pageFile);
      window.handle('ready', () => opened.resolve(window));
    },
  });
  return { window: await opened.promise, exitCode };
}

const savedState = (): unknown => JSON.parse(readFileSync(stateFile, 'utf8'));

it('comes back where it was left, or into view', async () => {
  const place = { x: 30, y: 20, width: 1100, height: 720, maximized: false };
  writeFileSync(stateFile, JSON.stringify(place));
  const first = await start();
  expect(first.window.place).toEqual(place);
  first.window.setPlace({ x: 50 });
  await eventually(() => expect(savedState()).toEqual({ ...place, x: 50 }));
  await first.window.close();
  expect(await first.exitCode).toBe(0);

  writeFileSync(stateFile, JSON.stringify({ ...place, x: 9000 }));
  const second = await start();
  expect(second.window.place).toEqual({ ...place, x: 0, y: 0 });
  await second.window.close();
});

it('shows its page however long the session takes', async () => {
  // Longer than the time for which the browser waits.
  const { window, exitCode } = await start(3500);
  await window.close();
  expect(await exitCode).toBe(0);
});

it('shows the pictures of the server that is in use, and of no other on this machine', async () => {
  const [asked, givenUp] = [vi.fn(), vi.fn()];
  const picture = Buffer.from('R0lGODlhAQABAAAAACwAAAAAAQABAAA=', 'base64');
  const [inUse = '', other = ''] = await Promise.all(
    ['in use', 'other'].map(async () => {
      const server = createServer(({ url, socket }, response) => {
        if (url === '/never.gif') {
          asked();
          socket.once('close', givenUp);
          return;
        }
        response.writeHead(200, { 'content-type': 'image/gif' }).end(picture);
      }).listen(0, '127.0.0.1');
      onTestFinished(() => void server.close());
      await once(server, 'listening');
      return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
    }),
  );
  const { window, exitCode } = await start();
  const shown = vi.fn();
  window.handle('picture', shown);
  window.showPicturesOf(inUse);
  for (const address of [inUse, other]) window.send('picture', `${address}/a.gif`);
  await eventually(() => expect(shown).toHaveBeenCalledTimes(2));
  expect(shown).toHaveBeenCalledWith(`${inUse}/a.gif`, true);
  expect(shown).toHaveBeenCalledWith(`${other}/a.gif`, false);

  // A picture that never comes must not keep the application running.
  window.send('picture', `${inUse}/never.gif`);
  await eventually(() => expect(asked).toHaveBeenCalled());
  await window.close();
  await exitCode;
  await eventually(() => expect(givenUp).toHaveBeenCalled());
});

it('opens safe links, and asks before it closes over unsaved drafts', async () => {
  writeFileSync(join(directory, 'xdg-open'), `#!/bin/sh\necho "$@" >> '${directory}/links'\n`);
  chmodSync(join(directory, 'xdg-open'), 0o755);
  vi.stubEnv('PATH', `${directory}${delimiter}${process.env.PATH}`);
  const { window, exitCode } = await start();
  const link = vi.fn();
  window.handle('link', link);
  for (const url of ['http://example.com/', ' https://example.com/a?b=1 ']) window.send('open link', url);
  await eventually(() =>
    expect(link.mock.calls.flat().sort()).toEqual([false, process.platform === 'linux']),
  );
  if (process.platform === 'linux') {
    expect(readFileSync(join(directory, 'links'), 'utf8')).toBe('https://example.com/a?b=1\n');
  }

  rmSync(stateFile);
  const focus = vi.fn();
  window.handle('focus', focus);
  window.send('drafts', true);
  await eventually(() => {
    window.send('focus');
    expect(focus).toHaveBeenLastCalledWith('div');
  });
  expect(existsSync(stateFile)).toBe(true);
  window.send('drafts', false);
  expect(await exitCode).toBe(0);
});

it.each([
  ['process.argv[2] === "23" && process.argv[3] === "report" ? 0 : 7', 0],
  ['3', 1],
])('runs the migration probe in place of a window: exit %s becomes %s', async (code, expected) => {
  writeFileSync(
    probeFile,
    `import { writeFileSync } from 'node:fs'; writeFileSync('seen', ''); process.exit(${code})`,
  );
  const connectSession = vi.fn();
  const args = ['--probe-version=23'];
  expect(await openWindow({ dataDirectory, pageFile, probeFile, connectSession, args })).toBe(expected);
  expect(existsSync(join(dataDirectory, 'compatibility-probe', 'seen'))).toBe(true);
  expect(connectSession).not.toHaveBeenCalled();
});
