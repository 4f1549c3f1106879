export type { LoginCode } from './accounts/login-codes.ts';
export type { Answer } from './http/exchange.ts';
export { type Fault, type FaultPlan, faultsBySeed, type TrialRequest } from './http/faults.ts';
export type { ServerFailure, ServerReady } from './main.ts';
export type { RecordedAnswers } from './recognition/handlers.ts';
export type { SeedProgress } from './seed/fill.ts';
export type { SignIn } from './seed/sign-ins.ts';
export { type LocalServer, type LocalServerOptions, startLocalServer } from './server.ts';
