export * from './document-link.tsx';
