export * from './catalogue.ts';
export type {
  DraftLineItem,
  SalesNewProductDraft,
  SalesProductCatalogDraft,
} from './draft.ts';
