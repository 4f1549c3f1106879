/*
 * Runs a real server for each test and checks whom it answers, how many tries it grants and which
 * port it takes. Requests go over HTTP, with headers as programs and browsers send them. The
 * server reads its time from a variable here, so a test can move the clock by hours or years
 * without waiting. Tests about restarts open further servers on a directory of their own, because
 * what has to survive is stored there.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished } from 'vitest';
import { type OpenServer, openServer } from '../testing/open-server.ts';

const PHONE = '13800000001';
const DAY_MS = 24 * 60 * 60 * 1000;

let server: OpenServer;
let now: number;

beforeEach(async () => {
  now = Date.now();
  // The function reads the variable at every call, so a later change of `now` reaches the running
  // server.
  server = await openServer({ now: () => now });
});
afterEach(() => server.close());

// Each row has a name, the headers of the request and whether it is answered.
it.each([
  ['a program', {}, true],
  ['the name of this machine', { host: 'localhost' }, true],
  ['a port that is passed on', { host: '127.0.0.1:9' }, true],
  ['an address that somebody has typed', { 'sec-fetch-site': 'none' }, true],
  ['a link', { 'sec-fetch-site': 'cross-site', 'sec-fetch-dest': 'document' }, true],
  ['a name that leads here', { host: 'shop.example' }, false],
  ['a name that begins like this machine', { host: '127.0.0.1.example' }, false],
  ['a page elsewhere', { origin: 'https://shop.example' }, false],
  ['a page of another program here', { origin: 'http://127.0.0.1:9' }, false],
  ['a page without an origin', { origin: 'null' }, false],
  ['a picture on a page elsewhere', { 'sec-fetch-site': 'cross-site', 'sec-fetch-dest': 'image' }, false],
])('%s: %j is answered: %s', async (_, headers, isAnswered) => {
  const ask = async (path: string, more?: object) => {
    const asked = request(server.address + path, { headers: { ...headers, ...more } }).end();
    // An accepted upgrade raises "upgrade" and never "response", so both are awaited. If the
    // connection breaks first, `once` rejects with the error.
    const [answer] = (await Promise.race([once(asked, 'response'), once(asked, 'upgrade')])) as [
      IncomingMessage,
    ];
    // An unread body would keep the connection busy.
    answer.resume();
    return answer.statusCode;
  };
  expect(await ask('/api/v2/queries/system.appVersionPolicy')).toBe(isAnswered ? 200 : 403);
  const upgrade = {
    connection: 'upgrade',
    upgrade: 'websocket',
    'sec-websocket-version': 13,
    'sec-websocket-key': 'AAAAAAAAAAAAAAAAAAAAAA==',
  };
  // A refused upgrade gets no status: the server just drops the connection, and the error becomes
  // a text that can be compared.
  const connect = (path: string) => ask(path, upgrade).catch(() => 'cut off');
  expect(await connect('/api/sync/events')).toBe(isAnswered ? 101 : 'cut off');
  // This is no address at all, and ends nothing but the request.
  expect(await connect('//')).toBe('cut off');
});

it('lets nobody guess for long, whatever new codes he asks for', async () => {
  const { client } = await server.signIn();
  const guess = async (phone: string) => {
    // One more than the code sent last is always wrong: 0007 gives 0008, and 9999 wraps round to
    // 0000.
    const code = (Number(server.codes.findLast((sent) => sent.phone === phone)?.code ?? 0) + 1) % 10_000;
    const login = client.command('auth.loginSms', { phone, code: String(code).padStart(4, '0') });
    return await login.catch((error: { readonly status: number }) => error.status);
  };
  const guessUntilRefused = async (phone: string) => {
    for (let guesses = 0; ; guesses++) {
      // A new code before guesses 0, 5, 10 and so on shows that fresh codes bring no fresh tries.
      // These few requests stay below the limit for codes.
      if (guesses % 5 === 0) await client.command('auth.sendSmsCode', { phone });
      if ((await guess(phone)) === 429) return guesses;
    }
  };
  expect(await guessUntilRefused(PHONE)).toBe(20);
  // Even the right code is refused now.
  await expect(server.signIn()).rejects.toMatchObject({ status: 429, code: 'RATE_LIMITED' });
  expect(await guessUntilRefused('13800000002')).toBe(20);
  // All numbers together have 50 wrong guesses a day, and 20 + 20 are used up, so 10 remain for
  // the third.
  expect(await guessUntilRefused('13800000003')).toBe(10);
  // After a day the old tries no longer count.
  now += DAY_MS;
  await server.signIn();
});

it('lets nobody guess a password for long at a till that is signed in', async () => {
  const phone = '13922222222';
  const stranger = (await server.signIn()).client;
  await stranger.command('auth.sendSmsCode', { phone });
  await stranger.command('auth.registerSms', { phone, code: server.codes.at(-1)?.code ?? '' });
  const { client } = await server.signIn('b', phone);
  const set = (password: string) =>
    client.command('auth.setPassword', { password, confirmPassword: password });
  const password = 'correct-horse-1';
  await set(password);
  for (let guesses = 0; guesses < 20; guesses++) {
    // The account has a password already, so a different one is rejected and counts as a guess.
    await expect(set(`wrong-horse-${guesses}`)).rejects.toMatchObject({ status: 409 });
  }
  // The right password is refused in both places. No login by password was tried before, so the
  // two commands share one count.
  for (const guess of [set(password), client.command('auth.loginPassword', { username: phone, password })]) {
    await expect(guess).rejects.toMatchObject({ status: 429, code: 'RATE_LIMITED' });
  }
});

it('counts tries from one start to the next, also when the clock is set back, and not for years then', async () => {
  // Shared by all the starts below, so each server finds the tries of the one before.
  const directory = mkdtempSync(join(tmpdir(), 'server-'));
  onTestFinished(() => rmSync(directory, { recursive: true }));
  const signInAfterStart = async (times: number) => {
    const started = await openServer({ directory, port: 0, now: () => now });
    try {
      for (let done = 0; done < times; done++) await started.signIn();
    } finally {
      // Closed even if a sign-in was refused, so that the next start doesn't meet a running
      // server.
      await started.close();
    }
  };
  // Every sign-in asks for a code, and a number gets 20 of them in an hour.
  await signInAfterStart(20);
  await expect(signInAfterStart(1)).rejects.toMatchObject({ status: 429 });
  // The stored tries now lie 1000 days in the future. They must still count.
  now -= 1000 * DAY_MS;
  await expect(signInAfterStart(1)).rejects.toMatchObject({ status: 429 });
  // They were moved to the time of the refused start, so one day is enough for them to expire.
  now += DAY_MS;
  await signInAfterStart(1);
});

it('sends only so many codes in an hour', async () => {
  const { client } = await server.signIn();
  const send = () => client.command('auth.sendSmsCode', { phone: PHONE });
  // Sends 19 codes. The sign-in above has used the first of the 20.
  for (let sent = 1; sent < 20; sent++) await send();
  await expect(send()).rejects.toMatchObject({ status: 429 });
});

it('keeps its port until somebody else has it', async () => {
  const directory = mkdtempSync(join(tmpdir(), 'server-'));
  onTestFinished(() => rmSync(directory, { recursive: true }));
  const addressOfNextStart = async () => {
    const started = await openServer({ directory });
    await started.close();
    return started.address;
  };
  const first = await addressOfNextStart();
  expect(await addressOfNextStart()).toBe(first);

  // Takes the remembered port while no server of ours is running.
  const neighbour = createServer().listen(Number(new URL(first).port), '127.0.0.1');
  await once(neighbour, 'listening');
  const second = await addressOfNextStart();
  neighbour.close();
  expect(second).not.toBe(first);
  // The port of the neighbour is free again, but the newer one has been remembered in its place.
  expect(await addressOfNextStart()).toBe(second);
});
