import { type KeptText, useKeptForm } from '../../state/index.ts';
import type { ProductForm } from '../form/index.ts';

export interface KeptFormProps {
  readonly form: ProductForm;
  readonly kept: KeptText;
}

/** What was written down of the form comes a moment after the screen, which nobody has to wait for. */
export function KeptForm({ form, kept }: KeptFormProps) {
  useKeptForm(form, kept);
  return null;
}
