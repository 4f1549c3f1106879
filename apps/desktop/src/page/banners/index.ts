export * from './pending-sync-bar.tsx';
export * from './retail-pending-banner.tsx';
export * from './sync-notices-banner.tsx';
