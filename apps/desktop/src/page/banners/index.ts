export * from './retail-pending-banner.tsx';
export * from './sync-notices-banner.tsx';
