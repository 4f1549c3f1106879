import { install, runWithOwnNode } from './install.mjs';

install();
runWithOwnNode('scripts/checks.ts', process.argv.slice(2));
