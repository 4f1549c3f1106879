export * from './documents-screen.tsx';
