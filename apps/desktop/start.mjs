// Plain JavaScript: only from here on does Node remember what it has compiled, and TypeScript costs it the most.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// Also for the processes that the application starts.
process.env.NODE_COMPILE_CACHE ??= join(import.meta.dirname, 'dist', 'compiled');
enableCompileCache(process.env.NODE_COMPILE_CACHE);
await import('./start.ts');
