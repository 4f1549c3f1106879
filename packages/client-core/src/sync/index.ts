export * from './event-chains/index.ts';
export * from './hint-socket.ts';
export * from './mutation-plan/index.ts';
export * from './pending-counts/index.ts';
export * from './post-login-gate.ts';
export * from './scheduler.ts';
