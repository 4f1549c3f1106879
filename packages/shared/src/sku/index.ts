export * from './breakdown.ts';
export * from './cart-pack.ts';
export * from './line-capabilities.ts';
export * from './quantity-matrix.ts';
export * from './size-order.ts';
export * from './sku-code.ts';
export * from './sku-state.ts';
export {
  applyAxisChange,
  NAME_KEYED_AXIS1_FILLER,
  NAME_KEYED_AXIS2_FILLER,
  type ProductDraftAxisChange,
  type SpecAxisEdit,
  type SpecAxisEditFailure,
  type SpecAxisEditOptions,
  type SpecAxisFillers,
  type SpecAxisValue,
  type SpecEditorAxis,
} from './spec-axis-edit.ts';
export * from './spec-axis-labels.ts';
export * from './spec-editor.ts';
export * from './spec-readiness.ts';
export * from './virtual-sku.ts';
