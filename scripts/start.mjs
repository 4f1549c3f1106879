import { install, runWithOwnNode } from './install.mjs';

install();
runWithOwnNode('apps/desktop/start.ts', process.argv.slice(2));
