export * from './input-schemas.ts';
export {
  assertValidationResult,
  buildValidationIssue,
  type IssuePath,
  issuesFromSchemaError,
  mapArraySchemaToInputResult,
  mapSchemaToInputResult,
  PersistenceValidationError,
  type PersistenceValidationResult,
  type PersistenceValidator,
  pushBusinessValidationIssue,
  resultFromSafeParse,
  type ValidationIssue,
} from './issues.ts';
export {
  type DraftLine,
  isResolvableSkuReference,
  isStrictUuid,
  isTemporaryBusinessId,
  matrixPricingStateSchema,
  nonBlankStringSchema,
  nonNegativeNumberSchema,
  purchaseDraftIdentifierFieldsSchema,
  salesDraftItemSchema,
  salesNewProductDraftSchema,
  salesProductCatalogDraftSchema,
  tempBusinessIdPrefixes,
  uuidStringSchema,
  validateDraftResolvableSkuLine,
} from './line-schemas.ts';
export * from './products.ts';
export * from './purchases.ts';
export * from './sales.ts';
export * from './stock-finance-partners.ts';
