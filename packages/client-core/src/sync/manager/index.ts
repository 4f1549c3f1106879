export type * from './conflict-resolver.ts';
export type {
  DidPullContext,
  GiveWay,
  MayPass,
  PendingCursor,
  SyncCall,
  SyncEngine,
  SyncHandler,
  SyncOptions,
  SyncTransport,
} from './engine.ts';
export * from './retries.ts';
export * from './sync-manager.ts';
