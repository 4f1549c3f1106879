import { FigureInput, NumberInput, type NumberInputProps } from '../../controls/index.ts';
import { numberText, readNumber } from './product-draft.ts';

export interface TextNumberProps extends Omit<NumberInputProps, 'value' | 'onChange' | 'onClear'> {
  /** The number as the draft holds it. */
  readonly text: string;
  readonly onText: (text: string) => void;
}

const asNumber = ({ text, onText, ...attributes }: TextNumberProps): NumberInputProps => ({
  ...attributes,
  value: readNumber(text),
  onChange: (value) => onText(numberText(value)),
  onClear: () => onText(''),
});

/** A number that a draft holds as text: empty isn't 0. */
export function NumberField(props: TextNumberProps) {
  return <NumberInput {...asNumber(props)} />;
}

/** The same within a row. */
export function NumberFigure(props: TextNumberProps) {
  return <FigureInput kind="price" {...asNumber(props)} />;
}
