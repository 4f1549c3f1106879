import { createHash } from 'node:crypto';
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { provideSha256, sha256Hex, utf8ByteLength } from './digest.ts';

it('digests any text as every platform does', async () => {
  await fc.assert(
    fc.property(fc.string({ unit: 'binary', maxLength: 200 }), (text) => {
      expect(sha256Hex(text)).toBe(createHash('sha256').update(text).digest('hex'));
      expect(utf8ByteLength(text)).toBe(Buffer.byteLength(text));
    }),
  );
  const blocks = Array.from({ length: 130 }, (_, length) => '阝'.repeat(length % 3) + 'x'.repeat(length));
  expect(blocks.map(sha256Hex)).toEqual(
    blocks.map((text) => createHash('sha256').update(text).digest('hex')),
  );
});

it('leaves the digest to the platform that brings one', () => {
  provideSha256((text) => `digest of ${text}`);
  expect(sha256Hex('a')).toBe('digest of a');
});
