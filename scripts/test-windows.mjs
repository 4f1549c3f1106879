/*
 * Brings the packages up to date before the runner of the Windows tests needs them.
 */
import { install, runWithOwnNode } from './install.mjs';

await install();
runWithOwnNode('tests/windows/run.ts', process.argv.slice(2));
