/*
 * Brings the packages up to date, then starts the desktop program with the same arguments.
 */
import { install, runWithOwnNode } from './install.mjs';

await install();
runWithOwnNode('apps/desktop/start.mjs', process.argv.slice(2));
