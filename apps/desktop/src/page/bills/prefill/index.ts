export * from './document-copies.ts';
export * from './grouped-lines.ts';
export * from './preorder-lines.ts';
export * from './reopen-button.tsx';
export * from './reopened-deal.ts';
export * from './replace-by-copy.ts';
