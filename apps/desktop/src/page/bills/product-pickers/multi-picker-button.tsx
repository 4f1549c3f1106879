import { type RefObject, useState } from 'react';
import { Button, focusSoon } from '../../controls/index.ts';
import { ProductMultiPicker, type ProductMultiPickerProps } from './product-multi-picker.tsx';

export interface MultiPickerButtonProps extends Omit<ProductMultiPickerProps, 'onClose'> {
  /** Gets the keys when the choice is made. */
  readonly search: RefObject<HTMLInputElement | null>;
}

/** Leads from the products beside a bill to a choice of several. */
export function MultiPickerButton({ search, ...picker }: MultiPickerButtonProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button variant="ghost" size="sm" onClick={() => setIsOpen(true)}>
        选多款
      </Button>
      {isOpen && (
        <ProductMultiPicker
          {...picker}
          onClose={() => {
            setIsOpen(false);
            focusSoon(search);
          }}
        />
      )}
    </>
  );
}
