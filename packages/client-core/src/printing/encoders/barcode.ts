const HEIGHT_DOTS = 64;

/** A symbology of the printer's barcode command: its number and what it can carry. */
interface Symbology {
  readonly code: number;
  readonly accepts: RegExp;
  /** The characters before the data in the command. */
  readonly prefix?: string;
}

const SYMBOLOGIES: Readonly<Record<string, Symbology>> = {
  upca: { code: 65, accepts: /^\d{11,12}$/ },
  upce: { code: 66, accepts: /^\d{6,8}$|^\d{11,12}$/ },
  ean13: { code: 67, accepts: /^\d{12,13}$/ },
  ean8: { code: 68, accepts: /^\d{7,8}$/ },
  code39: { code: 69, accepts: /^[0-9A-Z $%*+\-./]+$/ },
  itf: { code: 70, accepts: /^(\d\d)+$/ },
  codabar: { code: 71, accepts: /^[A-Da-d][0-9$+\-./:]+[A-Da-d]$/ },
  code93: { code: 72, accepts: /^[ -~]+$/ },
  code128: { code: 73, accepts: /^[ -~]+$/, prefix: '{B' },
};

/** The printer's own barcode, or an error if the symbology can't carry the data. */
export function encodeBarcode(data: string, type = 'code128'): number[] {
  const name = type.toLowerCase().replace(/[^a-z0-9]/g, '');
  const symbology = SYMBOLOGIES[name];
  if (!symbology) throw new Error(`The printer has no barcode ${type}`);
  // In this symbology a brace starts a command of its own.
  const text = symbology.prefix ? symbology.prefix + data.replaceAll('{', '{{') : data;
  if (!symbology.accepts.test(data) || text.length > 255) {
    throw new Error(`A barcode ${type} can not hold this text`);
  }
  return [
    0x1d,
    0x68,
    HEIGHT_DOTS,
    0x1d,
    0x6b,
    symbology.code,
    text.length,
    ...Array.from(text, (char) => char.charCodeAt(0)),
  ];
}
