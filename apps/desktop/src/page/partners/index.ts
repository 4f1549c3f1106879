export * from './partner-screens.tsx';
