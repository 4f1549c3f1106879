export * from './give-up.ts';
export { noticeOfRecord, noticesOfPlan } from './notices.ts';
