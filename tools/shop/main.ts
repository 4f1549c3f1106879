/*
 * Runs the generator from the command line: it reads the options, generates a business, writes it
 * to the named file and reports size, time and tenant. The events are produced while the file is
 * being written, so the measured time covers both.
 */
import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { generateShop, writeShopFile } from './index.ts';

const USAGE = `Writes a generated garment business into a new database file.

  npm run shop -- [--skus 1000] [--movements 10000] [--seed 1] [--last-day 2026-01-31] FILE`;

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    skus: { type: 'string', default: '1000' },
    movements: { type: 'string', default: '10000' },
    seed: { type: 'string', default: '1' },
    'last-day': { type: 'string' },
    help: { type: 'boolean', default: false },
  },
});
const [name] = positionals;

// Asking for help is a success, while a missing file name prints the same text but ends with exit
// code 1.
if (values.help || !name) {
  console.log(USAGE);
  process.exitCode = values.help ? 0 : 1;
} else {
  // npm runs scripts in the folder of the project, wherever it was called.
  const file = resolve(process.env.INIT_CWD ?? '', name);
  const start = performance.now();
  const shop = generateShop({
    skus: Number(values.skus),
    movements: Number(values.movements),
    seed: Number(values.seed),
    lastDay: values['last-day'],
  });
  writeShopFile(file, shop);
  const seconds = ((performance.now() - start) / 1000).toFixed(1);
  // The size is rounded up to whole units of 2 ** 20 bytes, so a small file shows as 1 MB.
  console.log(
    `${file}: ${Math.ceil(statSync(file).size / 2 ** 20)} MB in ${seconds} s, tenant ${shop.tenantId}`,
  );
}
