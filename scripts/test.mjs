/*
 * Brings the packages up to date, then passes its arguments on to the checks.
 */
import { install, runWithOwnNode } from './install.mjs';

await install();
runWithOwnNode('scripts/checks.ts', process.argv.slice(2));
