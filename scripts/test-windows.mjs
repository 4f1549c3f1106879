import { install, runWithOwnNode } from './install.mjs';

install();
runWithOwnNode('tests/windows/run.ts', process.argv.slice(2));
