declare const productBusinessId: unique symbol;

export type ProductBusinessId = string & { readonly [productBusinessId]: true };

export function asProductBusinessId(value: string): ProductBusinessId {
  return value as ProductBusinessId;
}
