export * from './sales-workspace.tsx';
