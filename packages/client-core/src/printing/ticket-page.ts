import type { PrintAlign, PrintCommand, PrintTableCell, TableRowCommand, TextCommand } from './commands.ts';
import { formatMoney, getDisplayWidth } from './text-width.ts';

export interface SpacedCell {
  readonly text: string;
  readonly align?: PrintAlign;
  /** The width of the cell; that of its text when absent. The first such cell takes what the others leave. */
  readonly width?: number;
}

type RowStyle = Pick<TableRowCommand, 'bold' | 'solidUnderscores'>;
type TextStyle = Omit<TextCommand, 'type' | 'content'>;

/** The commands of a ticket, line by line. */
export class TicketPage {
  readonly commands: PrintCommand[] = [];
  /** The width of a line in printer columns. */
  readonly lineWidth: number;

  constructor(lineWidth: number) {
    this.lineWidth = lineWidth;
  }

  line(text: string, style: TextStyle = {}): void {
    this.commands.push({ type: 'text', content: `${text}\n`, ...style });
  }

  /** Adds a rule, unless the ticket ends with one already: the part between them may have been left out. */
  rule(char = '-'): void {
    const last = this.commands.at(-1);
    if (last?.type !== 'line' || last.char !== char) this.commands.push({ type: 'line', char });
  }

  feed(lines = 1): void {
    this.commands.push({ type: 'feed', lines });
  }

  fitsOneLine(left: string, right: string): boolean {
    return getDisplayWidth(left) + 1 + getDisplayWidth(right) <= this.lineWidth;
  }

  /** The text at the right keeps its line, the other one wraps. */
  twoColumns(left: string, right: string, style: RowStyle = {}): void {
    const rightWidth = Math.max(1, getDisplayWidth(right));
    const leftWidth = Math.max(1, this.lineWidth - rightWidth - 1);
    this.row(
      [
        { text: left, flex: leftWidth, align: 'left' },
        { text: right, flex: rightWidth, align: 'right' },
      ],
      style,
    );
  }

  amount(label: string, amount: number, style?: RowStyle): void {
    this.twoColumns(label, formatMoney(amount), style);
  }

  /** An amount that is taken off, with the minus before the yuan sign. */
  deduction(label: string, amount: number): void {
    this.twoColumns(label, `-${formatMoney(amount)}`);
  }

  spaced(cells: readonly SpacedCell[], style: RowStyle = {}): void {
    const natural = cells.map(({ text, width }) => width ?? Math.max(1, getDisplayWidth(text)));
    const elastic = cells.findIndex(({ width }) => width === undefined);
    const others = natural.reduce((sum, width, index) => (index === elastic ? sum : sum + width), 0);
    const rest = Math.max(1, this.lineWidth - (cells.length - 1) - others);
    this.row(
      cells.map(({ text, align = 'left' }, index) => ({
        text,
        flex: index === elastic ? rest : (natural[index] ?? 1),
        align,
      })),
      style,
    );
  }

  private row(cells: readonly PrintTableCell[], style: RowStyle): void {
    this.commands.push({ type: 'table-row', variant: 'spaced', cells, ...style });
  }
}
