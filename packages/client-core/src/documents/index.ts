export * from './event-fields.ts';
export * from './event-store.ts';
export * from './line-snapshots.ts';
export * from './new-row.ts';
export * from './order-service.ts';
export * from './partner-liveness.ts';
export * from './stock-side-effect.ts';
