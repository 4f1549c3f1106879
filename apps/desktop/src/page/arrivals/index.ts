export * from './arrivals-screen.tsx';
