import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { findBrowser } from '@marwinto/desktop-host';
import { type BrowserServer, chromium } from 'playwright-core';
import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    /** Answers with the address of the browser that all test files of a run share. */
    browserAddress: string;
  }
}

/** Starts the browser in Chinese, and without a way to anywhere but this machine. */
const ARGUMENTS = ['--lang=zh-CN', '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1'];

/** Runs once before all tests. The browser is started by the first file that asks for it. */
export default async function setup(project: TestProject): Promise<() => Promise<void>> {
  let browser: Promise<BrowserServer> | undefined;
  const server = createServer((_, response) => {
    browser ??= chromium.launchServer({ executablePath: findBrowser(), args: ARGUMENTS });
    browser
      .then((started) => response.end(started.wsEndpoint()))
      .catch((error: unknown) => response.writeHead(500).end(String(error)));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  server.unref();
  project.provide('browserAddress', `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  return async () => {
    server.close();
    await (await browser)?.close();
  };
}
