import type { CustomerPoints, SettledRetailCheckout } from '@marwinto/shared/bridge';
import { isRetailBlockingErrorMessage } from '@marwinto/shared/retail';
import { account } from '../../account.ts';
import {
  changesSince,
  Desk,
  FormRequestId,
  refreshRetailPendingOnError,
  Store,
  subscribeAll,
} from '../../state/index.ts';
import type { RecordPart } from './record-part.ts';

const SHOWN_FLOWS = 50;
const ADJUSTED = '客户积分已调整';

interface Adjustment {
  /** The number of points as typed, such as −20. */
  readonly amount: string;
  readonly remark: string;
}

export interface PointsState extends Adjustment {
  readonly points: CustomerPoints | undefined;
}

const EMPTY = { amount: '', remark: '' } as const;

/** The points of one customer. Another one has a form, and a request, of his own. */
export class PointsForm implements RecordPart<Adjustment> {
  readonly store = new Store<PointsState>({ ...EMPTY, points: undefined });
  readonly desk = new Desk('调整客户积分失败');
  private readonly customerId: string;
  private readonly request = new FormRequestId();
  private reading = 0;
  /** The adjustment that is on its way, or got no answer: the server may have booked it. */
  private unsettled: Adjustment | undefined;

  constructor(customerId: string) {
    this.customerId = customerId;
  }

  get unsaved(): Adjustment | undefined {
    const { typed, unsettled = EMPTY } = this;
    return [EMPTY, unsettled].some((known) => isSame(typed, known)) ? undefined : typed;
  }

  /** All that is left to be said is why. */
  get lacksReason(): boolean {
    return this.delta !== 0 && !this.typed.remark.trim();
  }

  subscribe(listener: () => void): () => void {
    return subscribeAll([this.store, this.desk.store], listener);
  }

  resume(unsaved: Adjustment): void {
    this.store.set(unsaved);
  }

  /** Reads the points. Without an answer none are shown. */
  readonly load = async (): Promise<void> => {
    const { customerId } = this;
    const reading = ++this.reading;
    const points = await account.customerPoints({ customerId, limit: SHOWN_FLOWS }).catch(() => undefined);
    if (reading === this.reading) this.store.set({ points });
  };

  async submit(): Promise<void> {
    const { customerId, desk, request, store } = this;
    const { typed, unsettled, delta } = this;
    const { amount, remark } = typed;
    const { points: before } = store.get();
    // After a success the same key does nothing: an error in its place would have the user adjust again.
    const isDone = desk.store.get().status !== '' && !amount && !remark;
    if (desk.isBusy || isDone) return;
    if (delta === 0) return desk.refuse('请输入非零整数积分调整值', store);
    if (this.lacksReason) return desk.refuse('请填写积分调整原因', store);
    const adjust = async (): Promise<void> => {
      await account.adjustCustomerPoints({
        customerId,
        delta,
        remark: remark.trim(),
        clientRequestId: request.current,
      });
      this.goOn(typed);
      await this.load();
      desk.setStatus(this.isNews(before) ? ADJUSTED : `${ADJUSTED}，余额同步后更新`);
    };
    this.unsettled = typed;
    await desk.run('调整客户积分失败', adjust, {
      onFailure: (cause) => {
        refreshRetailPendingOnError(cause);
        const isUnanswered = cause instanceof Error && isRetailBlockingErrorMessage(cause.message);
        if (!isUnanswered) this.unsettled = unsettled;
      },
    });
  }

  /** Takes over the server's late word that this form's adjustment is booked. */
  noteConfirmed(trades: readonly Pick<SettledRetailCheckout, 'clientRequestId'>[]): void {
    if (!trades.some(({ clientRequestId }) => clientRequestId === this.request.current)) return;
    const { typed, unsettled = typed } = this;
    const isNext = !isSame(typed, unsettled);
    this.goOn(unsettled);
    this.desk.store.set({ error: '', status: isNext ? '上一次调整已确认，现在填的还没有调整' : ADJUSTED });
    void this.load();
  }

  /** 0 for what is no whole number. */
  private get delta(): number {
    const delta = Number(this.typed.amount.trim());
    return Number.isSafeInteger(delta) ? delta : 0;
  }

  private get typed(): Adjustment {
    const { amount, remark } = this.store.get();
    return { amount, remark };
  }

  /** Begins the next adjustment with what was typed since the last one was sent. */
  private goOn(sent: Adjustment): void {
    this.store.set({ ...EMPTY, ...changesSince(sent, this.typed) });
    this.request.rotate();
    this.unsettled = undefined;
  }

  /** Whether the last adjustment shows in the points. Otherwise the user would adjust once more. */
  private isNews(before: CustomerPoints | undefined): boolean {
    const [latest] = this.store.get().points?.flows ?? [];
    return latest !== undefined && latest.id !== before?.flows[0]?.id;
  }
}

function isSame(one: Adjustment, other: Adjustment): boolean {
  return one.amount === other.amount && one.remark === other.remark;
}
