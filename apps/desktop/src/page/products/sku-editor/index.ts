export * from './sku-editor.tsx';
