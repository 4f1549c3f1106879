export { DocumentImageImport } from './document-image-import.tsx';
export { PhotoImportButton } from './import-button.tsx';
export { focusImportRows, ImportRows } from './import-rows.tsx';
export { PhotoImport, REPLACE_BILL } from './photo-import.ts';
export { useGivenPictures } from './use-given-pictures.ts';
