export { ServerDatabase } from '../store/index.ts';
export * from './desk.ts';
export * from './open-server.ts';
export * from './recorded-answers.ts';
export * from './till.ts';
