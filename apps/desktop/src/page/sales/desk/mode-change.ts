import { yuanText } from '@marwinto/shared/money';
import { formatSalesSettlementMethod, type SalesSettlementMethod } from '@marwinto/shared/retail';
import type { Till } from '../../state/index.ts';

interface Form {
  readonly isEmpty: boolean;
  readonly life: { readonly requestId: string };
}

interface Payment {
  /** Negative for a refund. */
  readonly paid: number;
  readonly paymentMethod: SalesSettlementMethod;
}

/** Asks the cashier to check the payment when the owner changes the trading mode while a bill lies on the counter. */
export class ModeChange {
  private readonly form: Form;
  private readonly payIn: (retail: boolean) => Payment;
  private retail: boolean | undefined;
  private open: { readonly requestId: string; readonly text: string } | undefined;

  constructor(till: Till, form: Form, payIn: (retail: boolean) => Payment) {
    this.form = form;
    this.payIn = payIn;
    this.retail = till.get().confirmedRetailMode;
    till.subscribe(() => this.follow(till.get().confirmedRetailMode));
  }

  /** A change of the bill by the new trading mode, until the cashier has been asked about it. */
  get news(): string | undefined {
    const { open, form } = this;
    return open?.requestId === form.life.requestId ? open.text : undefined;
  }

  /** Returns the change that the next submission has to stop for, once. */
  ask(): string | undefined {
    const { news } = this;
    this.open = undefined;
    return news;
  }

  private follow(retail: boolean | undefined): void {
    const { retail: before, form } = this;
    if (retail === undefined || retail === before) return;
    this.retail = retail;
    if (before === undefined || form.isEmpty) return;
    const [was, is] = [before, retail].map((mode) => describe(this.payIn(mode)));
    const change = was === is ? '' : `本单由${was}改为${is}，`;
    const text = `店里刚${retail ? '开启' : '关闭'}零售模式：${change}收款方式换了位置，请核对后再提交`;
    this.open = { requestId: form.life.requestId, text };
  }
}

function describe({ paid, paymentMethod }: Payment): string {
  const amount = yuanText(Math.abs(paid));
  return `${paid < 0 ? '实退' : '实收'} ${amount}（${formatSalesSettlementMethod(paymentMethod)}）`;
}
