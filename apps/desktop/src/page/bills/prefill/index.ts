export * from './grouped-lines.ts';
export * from './preorder-lines.ts';
