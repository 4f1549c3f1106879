import type { IncomingHttpHeaders } from 'node:http';

/** Any port is right, because another one may be passed on to the server's own. */
const OWN_HOST = /^(?:127\.0\.0\.1|localhost)(?::\d+)?$/;

/**
 * The address by which the client knows this server, unless the request is foreign: it names another host that only
 * leads here, or a browser sent it from somebody's page. A link may lead here from anywhere.
 */
export function readOwnAddress({
  host = '',
  origin,
  'sec-fetch-site': site = 'none',
  'sec-fetch-dest': destination,
}: IncomingHttpHeaders): string | undefined {
  const address = `http://${host}`;
  const isFromHere =
    origin === undefined
      ? site === 'none' || site === 'same-origin' || destination === 'document'
      : origin === address;
  return OWN_HOST.test(host) && isFromHere ? address : undefined;
}
