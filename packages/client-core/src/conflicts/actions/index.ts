export { executeIntentAction } from './execute.ts';
