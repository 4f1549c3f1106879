export type PrintAlign = 'left' | 'center' | 'right';

export interface PrintTableCell {
  /** May hold line breaks. */
  readonly text: string;
  /** The cell's columns, or its share of the line. */
  readonly flex: number;
  readonly align?: PrintAlign;
  readonly preferWrap?: boolean;
}

export type TableRowVariant = 'spaced' | 'bit-image-grid' | 'bordered';

export interface TextCommand {
  readonly type: 'text';
  /** Printed as it is: a line ends only where it has a line break. */
  readonly content: string;
  readonly align?: PrintAlign;
  readonly bold?: boolean;
  /** Magnification, 1 being normal size. */
  readonly width?: number;
  readonly height?: number;
  readonly fullWidth?: boolean;
}

export interface LineCommand {
  readonly type: 'line';
  readonly char?: string;
  readonly solid?: boolean;
}

export interface TableRowCommand {
  readonly type: 'table-row';
  readonly cells: readonly PrintTableCell[];
  readonly variant?: TableRowVariant;
  readonly bold?: boolean;
  /** Draws runs of "_" as a solid rule where the printer can. */
  readonly solidUnderscores?: boolean;
}

/** The commands that a ticket consists of, whatever printer prints it. */
export type PrintCommand =
  | TextCommand
  | LineCommand
  | TableRowCommand
  | { readonly type: 'feed'; readonly lines?: number }
  | { readonly type: 'barcode'; readonly data: string; readonly barcodeType?: string }
  | { readonly type: 'qrcode'; readonly data: string; readonly size?: number }
  | {
      readonly type: 'qrcode-row';
      readonly left: string;
      readonly right: string;
      readonly size?: number;
      readonly leftLabel?: string;
      readonly rightLabel?: string;
    }
  | { readonly type: 'image' }
  | { readonly type: 'raw'; readonly bytes: readonly number[] }
  | { readonly type: 'cut' };
