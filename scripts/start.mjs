import { install, runWithOwnNode } from './install.mjs';

install();
runWithOwnNode('apps/desktop/start.mjs', process.argv.slice(2));
