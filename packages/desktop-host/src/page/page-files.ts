import { readFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Events, Session } from '../browser/protocol.ts';

/** The page's own address. The name can never be resolved, so nothing but this program can answer it. */
export const PAGE_ORIGIN = 'https://page.invalid';

export interface Page {
  /** The folder of the page's files; nothing outside it is served. */
  readonly folder: string;
  /** The document to open, a name within the folder. */
  readonly document: string;
  /** Sent with every file as its content security policy. */
  readonly contentPolicy: string;
}

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
};

/** A browser that waits for a document may hold back our commands, those too for which the page waits. */
const PATIENCE_MS = 3000;
const PICTURE_LIMIT_MS = 30_000;

interface Surroundings {
  readonly ready: Promise<true>;
  /** The origins of the servers on this machine whose pictures the page shows. */
  readonly pictureOrigins: ReadonlySet<string>;
  /** Aborted when the window closes, so that no request waits any longer. */
  readonly closing: AbortSignal;
}

/**
 * Answers every request of the window: the page's own files from its folder, pictures from https addresses by
 * the network and those of known servers, nothing else. What is asked for before the page is `ready` waits for it,
 * or is given up.
 */
export async function servePage(session: Session, page: Page, surroundings: Surroundings): Promise<void> {
  const { ready } = surroundings;
  session.on('Fetch.requestPaused', async (request) => {
    const isReady = await Promise.race([ready, sleep(PATIENCE_MS, false, { ref: false })]);
    // A request that was given up meanwhile, by a reload for instance, can't be answered any more.
    const answered = isReady
      ? answer(session, page, surroundings, request)
      : leaveDocument(session, request.requestId);
    answered.catch(() => undefined);
  });
  await session.send('Fetch.enable', {});
}

async function answer(
  session: Session,
  page: Page,
  { pictureOrigins, closing }: Surroundings,
  { requestId, request, resourceType }: Events['Fetch.requestPaused'],
): Promise<void> {
  const url = new URL(request.url);
  if (url.origin === PAGE_ORIGIN) {
    await session.send('Fetch.fulfillRequest', { requestId, ...(await readPageFile(page, url.pathname)) });
    return;
  }
  if (url.protocol === 'https:' && resourceType === 'Image') {
    await session.send('Fetch.continueRequest', { requestId });
    return;
  }
  if (resourceType === 'Image' && pictureOrigins.has(url.origin)) {
    await session.send('Fetch.fulfillRequest', { requestId, ...(await fetchPicture(url, closing)) });
    return;
  }
  if (resourceType === 'Document') {
    await leaveDocument(session, requestId);
    return;
  }
  await session.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
}

/** "No content" leaves the page where it is; a refusal would put the browser's error page in its place. */
async function leaveDocument(session: Session, requestId: string): Promise<void> {
  await session.send('Fetch.fulfillRequest', { requestId, responseCode: 204 });
}

/**
 * The browser keeps a page from reaching into the machine that it runs on, so it doesn't fetch these itself. A server that
 * hangs must not keep the application running when its window has gone.
 */
async function fetchPicture(url: URL, closing: AbortSignal) {
  try {
    const signal = AbortSignal.any([closing, AbortSignal.timeout(PICTURE_LIMIT_MS)]);
    const response = await fetch(url, { redirect: 'error', signal });
    const body = Buffer.from(await response.arrayBuffer()).toString('base64');
    const type = response.headers.get('content-type') ?? '';
    if (!response.ok || !type.startsWith('image/')) return { responseCode: 404 };
    return { responseCode: 200, responseHeaders: [{ name: 'Content-Type', value: type }], body };
  } catch {
    // The page has something to show in place of a picture that doesn't come.
    return { responseCode: 504 };
  }
}

async function readPageFile({ folder, contentPolicy }: Page, pathname: string) {
  const contentType = CONTENT_TYPES[extname(pathname)];
  const body = await readWithin(folder, pathname).catch(() => undefined);
  if (contentType === undefined || body === undefined) return { responseCode: 404 };
  return {
    responseCode: 200,
    responseHeaders: [
      { name: 'Content-Type', value: contentType },
      { name: 'Content-Security-Policy', value: contentPolicy },
      { name: 'X-Content-Type-Options', value: 'nosniff' },
    ],
    body,
  };
}

async function readWithin(folder: string, pathname: string): Promise<string | undefined> {
  const file = join(folder, decodeURIComponent(pathname));
  // Not in turns with other work: the whole page waits for it.
  return file.startsWith(join(folder, '/')) ? readFileSync(file, 'base64') : undefined;
}
