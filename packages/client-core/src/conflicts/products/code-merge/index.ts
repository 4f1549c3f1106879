export { resolveProductCodeMerge } from './code-merge.ts';
