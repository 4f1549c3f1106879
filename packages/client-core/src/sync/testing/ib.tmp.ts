import { insertBare } from './first-sync.ts';
import { rmSync, readdirSync } from 'node:fs';
const dir='/work/main/node_modules/.cache/shop/';
const src = readdirSync(dir).find(f=>f.startsWith('100000-1000000') && f.endsWith('.db'));
for (const s of ['', '-wal', '-shm']) rmSync('/tmp/fs2.db' + s, { force: true });
console.log('bare', Math.round(insertBare('/tmp/fs2.db', dir+src)), 'rss', Math.round(process.resourceUsage().maxRSS / 1024));
