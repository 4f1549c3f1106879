export * from './media-images.tsx';
