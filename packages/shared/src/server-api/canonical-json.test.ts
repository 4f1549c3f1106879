/*
 * Pins the exact text that canonical JSON gives a value, since digests taken from it must match
 * between devices. Expected texts and digests are written out, so a change in order, escaping or
 * number format shows up at once.
 */
import { createHash } from 'node:crypto';
import { expect, it } from 'vitest';
import { canonicalizeJsonValue, canonicalJsonStringify } from './canonical-json.ts';

// Names sort as texts, so "10" stands before "2" and "Z" before "a". A member without a value
// disappears, while in a list it becomes null. `JSON.parse` is used for "__proto__" because an
// object literal would set the prototype instead of a member.
it.each([
  [{ c: [{ y: 2, x: 1 }], a: undefined, b: 1 }, '{"b":1,"c":[{"x":1,"y":2}]}'],
  [{ 2: 'b', 10: 'a', Z: 1, a: 2 }, '{"10":"a","2":"b","Z":1,"a":2}'],
  [
    { at: new Date(Date.UTC(2026, 0, 2, 3, 4, 5, 6)), none: null },
    '{"at":"2026-01-02T03:04:05.006Z","none":null}',
  ],
  [[undefined, Number.NaN, -0, 1e21, 1e-7], '[null,null,0,1e+21,1e-7]'],
  [{ 商品: '"\u0001\ud800\n衣' }, '{"商品":"\\"\\u0001\\ud800\\n衣"}'],
  [JSON.parse('{"b":1,"__proto__":{"d":1,"c":2}}'), '{"__proto__":{"c":2,"d":1},"b":1}'],
])('writes %j as %s', (value, text) => {
  expect(canonicalJsonStringify(value)).toBe(text);
  // Canonicalizing first must not change the text.
  expect(canonicalJsonStringify(canonicalizeJsonValue(value))).toBe(text);
});

/** The digests were taken with another program, of texts written by hand: other devices compute the same. */
it.each([
  [
    {
      input: { paymentMethod: 'cash', customerId: 'c1', amount: 100.5, remark: undefined },
      commandName: 'retail.topUp',
    },
    '889e4f101299f941cd358d485477fb85db347770a49fab319f44a23a02b4f16e',
  ],
  [
    {
      商品: '连衣裙',
      a: { at: new Date('2026-01-02T03:04:05.006Z') },
      Z: '\u0001\n"\\',
      2: [1, -0, 1e21, 1e-7, undefined],
      10: null,
    },
    'e5b837fd22993deb00610e80274e2dbed6977289e3edea81f2c7ab3a13ede8f7',
  ],
  [
    { '\uFF01': false, '\u{1F600}': true },
    'faace83f134eacaaf44e999201d4f15f27d635f8aa5a2875d57c19d70e6741e9',
  ],
])('digests %j as every device does', (value, digest) => {
  expect(createHash('sha256').update(canonicalJsonStringify(value)).digest('hex')).toBe(digest);
});

it('writes null where a list has a hole', () => {
  const list = [1, 2, 3];
  // `delete` leaves a real hole, which `map` would skip; the result would then be "[1,,3]", which
  // isn't JSON.
  delete list[1];
  expect(canonicalJsonStringify(list)).toBe('[1,null,3]');
});
