export * from './master-data-manager.tsx';
