import { openLargeBusiness } from './large-business.ts';
import { insertBare, syncForTheFirstTime } from './first-sync.ts';
import { setDiagnosticSink } from '../../diagnostics/index.ts';
import { rmSync } from 'node:fs';
const size = { skus: +process.argv[2], movements: +process.argv[3] };
const b = await openLargeBusiness(size);
const till = await b.signIn('a');
const sums: Record<string, number> = {};
setDiagnosticSink((e, f) => { if (e.startsWith('sync.perf')) sums[e] = (sums[e] ?? 0) + Number(f.durationMs); });
for (let i = 0; i < 2; i++) {
  for (const f of ['/tmp/fs1.db', '/tmp/fs2.db']) for (const s of ['', '-wal', '-shm']) rmSync(f + s, { force: true });
  if (process.argv[4] !== 'only') console.log('bare', Math.round(insertBare('/tmp/fs2.db', b.file)));
  console.log('sync', Math.round(await syncForTheFirstTime('/tmp/fs1.db', till)), 'rss', Math.round(process.resourceUsage().maxRSS / 1024));
}
console.log(sums);
b.close();
