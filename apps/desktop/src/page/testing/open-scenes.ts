/**
 * Tests of a screen, run in the real browser and under the page's real content policy:
 *
 *   const screens = openScenes(import.meta.dirname, 'counter.scenes.tsx');
 *   it('keeps the bill when the sale fails', async () => {
 *     const page = await screens.show('一款商品', { submit: () => Promise.reject(new Error('库存不足')) });
 *     await page.keyboard.press('Control+Enter');
 *     await page.getByRole('alert').getByText('库存不足').waitFor();
 *     expect(await screens.calls('submit')).toHaveLength(1);
 *   });
 *
 * The answers given to `show` run in the test and take the place of the scene's own. A test fails by itself
 * when the page throws, React complains, or the content policy refuses something.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, inject } from 'vitest';
import { CONTENT_POLICY } from '../../shell/window/open-window.ts';
import { buildScenes, type PageFiles } from './build-scenes.ts';
import type { Answers } from './scene.ts';

export interface ShowOptions {
  readonly width?: number;
  readonly height?: number;
  readonly colorScheme?: 'light' | 'dark';
}

export interface OpenScenes {
  /** Opens a scene afresh. */
  show(name: string, answers?: Answers, options?: ShowOptions): Promise<Page>;
  /** The arguments of each call of an operation, or of a message to the application, in the scene shown. */
  calls(operation: string): Promise<readonly (readonly unknown[])[]>;
  /** Sends an event of the application, such as "remote-updated". */
  emit(event: string, payload?: unknown): Promise<void>;
}

export function openScenes(folder: string, file: string): OpenScenes {
  let browser: Browser;
  let server: Server;
  let page: Page;
  let answers: Readonly<Record<string, unknown>> = {};
  let problems: string[] = [];

  beforeAll(async () => {
    [server, browser] = await Promise.all([buildScenes(join(folder, file)).then(serve), connectBrowser()]);
    const context = await browser.newContext({ locale: 'zh-CN', reducedMotion: 'reduce' });
    context.setDefaultTimeout(20_000);
    await context.exposeFunction('askTest', async (name: string, args: readonly unknown[]) => {
      const answer = answers[name];
      return typeof answer === 'function' ? await answer(...args) : undefined;
    });
    page = await context.newPage();
    page.on('pageerror', (error) => problems.push(error.message));
    page.on('console', (message) => {
      const isFromElsewhere = message.text().includes('ERR_NAME_NOT_RESOLVED');
      if (message.type() === 'error' && !isFromElsewhere) problems.push(message.text());
    });
  });

  afterEach(() => {
    expect(problems).toEqual([]);
  });

  afterAll(async () => {
    await browser?.close();
    server?.close();
  });

  return {
    async show(name, given = {}, { width = 1280, height = 800, colorScheme = 'light' } = {}) {
      // Requests that the last scene still sends aren't meant for these answers.
      await page.evaluate(() => {
        globalThis.askTest = () => new Promise(() => undefined);
      });
      answers = given as Readonly<Record<string, unknown>>;
      problems = [];
      await page.setViewportSize({ width, height });
      await page.emulateMedia({ colorScheme });
      const { port } = server.address() as AddressInfo;
      const query = new URLSearchParams({ scene: name, answers: Object.keys(given).join() });
      await page.goto(`http://127.0.0.1:${port}/index.html?${query}`);
      const isShown = await page.evaluate(() => document.getElementById('root')?.hasChildNodes());
      if (!isShown) throw new Error(`The scene "${name}" shows nothing: ${problems.join('\n')}`);
      return page;
    },
    calls: (operation) =>
      page.evaluate(
        (name) => fakeDesktop.calls.filter((call) => call.name === name).map((call) => call.args),
        operation,
      ),
    emit: (event, payload) =>
      page.evaluate(([name, value]) => fakeDesktop.emit(String(name), value), [event, payload]),
  };
}

async function connectBrowser(): Promise<Browser> {
  const response = await fetch(inject('browserAddress'));
  const answer = await response.text();
  if (!response.ok) throw new Error(`The browser has not started: ${answer}`);
  return await chromium.connect(answer);
}

async function serve(files: PageFiles): Promise<Server> {
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url ?? '', 'http://page');
    const file = files.get(pathname);
    response.writeHead(file ? 200 : 404, {
      'content-type': file?.type ?? 'text/plain',
      'content-security-policy': CONTENT_POLICY,
      // The browser keeps the compiled scripts from one test to the next.
      'cache-control': 'max-age=3600',
    });
    response.end(file?.body);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return server;
}
