import { hash } from 'node:crypto';
import * as fc from 'fast-check';
import { expect, it } from 'vitest';
import { provideSha256, sha256Hex, utf8ByteLength } from './digest.ts';

it('digests any text as every platform does', async () => {
  await fc.assert(
    fc.property(fc.string({ unit: 'binary', maxLength: 200 }), (text) => {
      expect(sha256Hex(text)).toBe(hash('sha256', text));
      expect(utf8ByteLength(text)).toBe(Buffer.byteLength(text));
    }),
  );
  const blocks = Array.from({ length: 130 }, (_, length) => '阝'.repeat(length % 3) + 'x'.repeat(length));
  expect(blocks.map(sha256Hex)).toEqual(blocks.map((text) => hash('sha256', text)));
});

it('leaves the digest to the platform that brings one', () => {
  const digested: string[] = [];
  provideSha256((text) => {
    digested.push(text);
    return hash('sha256', text);
  });
  expect(sha256Hex('a')).toBe(hash('sha256', 'a'));
  expect(digested).toEqual(['a']);
});
