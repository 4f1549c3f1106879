const LETTER_SIZES = [
  ...['XXXS', 'XXS', 'XS', 'S', 'M', 'L', 'XL', 'XXL', 'XXXL', 'XXXXL'],
  ...['2XL', '3XL', '4XL', '5XL', '6XL', '7XL', '8XL', '9XL', '10XL'],
  'F',
];

const numbersFrom = (first: number, last: number, step: number): readonly string[] =>
  Array.from({ length: (last - first) / step + 1 }, (_, index) => String(first + index * step));

/** The words that stand over the size columns of a purchase document: letters, waists and shoes, body heights. */
export const OCR_SIZE_TERMS: readonly string[] = [
  '均码',
  ...LETTER_SIZES,
  ...numbersFrom(25, 46, 1),
  ...['48', '50', '52', '54', '56', '59', '66', '73'],
  ...numbersFrom(80, 190, 5),
];

export const LEGACY_VOICE_NUMERIC_SIZE_TERMS: readonly string[] = [
  ...numbersFrom(23, 46, 1),
  ...['48', '50', '52', '54', '55', '56', '58', '66', '77', '80', '88', '90'],
  ...['100', '110', '120', '130', '135', '140', '145', '150', '155', '160', '165', '170', '175', '180'],
  ...['185', '190', '195'],
  ...numbersFrom(220, 280, 5),
];

export const PRODUCT_CODE_SIZE_TERMS: ReadonlySet<string> = new Set([
  ...OCR_SIZE_TERMS,
  ...LEGACY_VOICE_NUMERIC_SIZE_TERMS,
]);
