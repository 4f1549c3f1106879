export * from './apply-quote.ts';
export * from './quote-lines.ts';
