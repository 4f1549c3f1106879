import type { CustomerPoints, SettledRetailCheckout } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import { Desk, FormRequestId, Store } from '../../state/index.ts';

const SHOWN_FLOWS = 50;
const ADJUSTED = '客户积分已调整';

export interface PointsState {
  readonly points: CustomerPoints | undefined;
  /** As typed, such as −20. */
  readonly amount: string;
  readonly remark: string;
}

const EMPTY = { amount: '', remark: '' } as const;

/** The points of one customer. Another one has a form, and a request, of his own. */
export class PointsForm {
  readonly store = new Store<PointsState>({ ...EMPTY, points: undefined });
  readonly desk = new Desk('调整客户积分失败');
  private readonly customerId: string;
  private readonly request = new FormRequestId();
  private reading = 0;

  constructor(customerId: string) {
    this.customerId = customerId;
  }

  /** Without an answer nothing is shown: the points are told where they can be spent. */
  readonly load = async (): Promise<void> => {
    const { customerId } = this;
    const reading = ++this.reading;
    const points = await account.customerPoints({ customerId, limit: SHOWN_FLOWS }).catch(() => undefined);
    if (reading === this.reading) this.store.set({ points });
  };

  async submit(): Promise<void> {
    const { customerId, desk, request, store } = this;
    const { amount, remark, points: before } = store.get();
    // The key was pressed once more: an error in place of the success would have the user adjust again.
    const isDone = desk.store.get().status !== '' && !amount && !remark;
    if (desk.isBusy || isDone) return;
    const delta = Number(amount.trim());
    if (delta === 0 || !Number.isSafeInteger(delta)) return desk.refuse('请输入非零整数积分调整值', store);
    if (!remark.trim()) return desk.refuse('请填写积分调整原因', store);
    await desk.run('调整客户积分失败', async () => {
      await account.adjustCustomerPoints({
        customerId,
        delta,
        remark: remark.trim(),
        clientRequestId: request.current,
      });
      this.reset();
      await this.load();
      desk.setStatus(this.isNews(before) ? ADJUSTED : `${ADJUSTED}，余额同步后更新`);
    });
  }

  /** The server has confirmed after all what this form sent. */
  noteConfirmed(trades: readonly Pick<SettledRetailCheckout, 'clientRequestId'>[]): void {
    if (!trades.some(({ clientRequestId }) => clientRequestId === this.request.current)) return;
    this.reset();
    this.desk.store.set({ error: '', status: ADJUSTED });
    void this.load();
  }

  private reset(): void {
    this.store.set(EMPTY);
    this.request.rotate();
  }

  /** Otherwise the user would adjust once more. */
  private isNews(before: CustomerPoints | undefined): boolean {
    const [latest] = this.store.get().points?.flows ?? [];
    return latest !== undefined && latest.id !== before?.flows[0]?.id;
  }
}
