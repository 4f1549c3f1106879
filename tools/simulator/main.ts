(globalThis as any).seen = new Map();
import { simulate } from './simulate.ts';

const [first = '1', count = '1'] = process.argv.slice(2);
const said = new Map<string, number>();
const kinds = new Map<string, number[]>();
const t = performance.now.bind(performance), t0 = t();
for (let seed = Number(first); seed < Number(first) + Number(count); seed++) {
  const { failures, diary } = await simulate(seed);
  for (const l of diary.lines) { const k = (l.slice(19).split(' ')[0] + (l.includes(' → ') ? ' → ' + l.split(' → ')[1] : '')).replaceAll(/\d+/g,'0').slice(0,200); said.set(k, (said.get(k) ?? 0) + 1); }
  if (Number(count) === 1) console.log(diary.lines.join('\n'));
  if (failures.length > 0) {
    if (Number(count) === 1) console.log(failures.slice(0, 30).join('\n'));
    const kind = String(failures[0]).slice(0, 230).replaceAll(/[0-9a-f]{8}-[0-9a-f-]{27}/g, '#').replace(/^[abc] /,'').replaceAll(/\d+/g,'0');
    kinds.set(kind, [...(kinds.get(kind) ?? []), seed]);
  }
}
console.log(`${count} seeds in ${Math.round(t() - t0)} ms`);
for (const [kind, seeds] of [...kinds].sort((a, b) => b[1].length - a[1].length)) console.log(`${seeds.length}x (${seeds.slice(0, 5)}) ${kind}`);
if (process.env.SAID) for (const [k, n] of [...said].sort((a, b) => b[1] - a[1])) console.log(n, k);

console.log((globalThis as any).seen);
