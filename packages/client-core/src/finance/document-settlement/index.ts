export * from './automatic.ts';
export * from './linked.ts';
export { planFinancialSettlement } from './planning.ts';
export * from './target.ts';
