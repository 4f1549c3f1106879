export * from './give-up.ts';
export { noticeOfFreedMoney, noticeOfRecord, noticesOfPlan } from './notices.ts';
