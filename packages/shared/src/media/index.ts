export * from './image-compression.ts';
