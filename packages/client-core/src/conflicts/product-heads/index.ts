export {
  isProductTable,
  type ProductTable,
  resolveLocalProductHead,
} from './election.ts';
export * from './pull.ts';
