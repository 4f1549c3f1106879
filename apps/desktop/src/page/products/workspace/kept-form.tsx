import { type KeptText, useKeptForm } from '../../state/index.ts';
import type { ProductForm } from '../form/index.ts';

export interface KeptFormProps {
  readonly form: ProductForm;
  readonly kept: KeptText;
}

/** Restores the kept draft in a component of its own, because the screen doesn't wait until that is read. */
export function KeptForm({ form, kept }: KeptFormProps) {
  useKeptForm(form, kept);
  return null;
}
