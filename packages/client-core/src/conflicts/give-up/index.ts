export * from './give-up.ts';
export { noticesOfPlan } from './notices.ts';
