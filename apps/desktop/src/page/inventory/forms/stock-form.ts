import type { BookedDocument } from '@marwinto/shared/bridge';
import {
  type BillBooking,
  BillModel,
  type BillScene,
  bookBill,
  type CartLines,
  type PickerProduct,
  Submission,
} from '../../bills/index.ts';
import { FormRequestId, type ResumableForm, Store, subscribeAll } from '../../state/index.ts';
import type { InventoryDesk } from '../inventory-desk.ts';
import type { CurrentStock } from './book-drift.ts';

export interface StockFields {
  readonly remark: string;
  /** Where the goods go, once somebody has chosen. A count stays here. */
  readonly targetShopId: string;
}

export interface StockFormState extends StockFields {
  readonly isSubmitting: boolean;
  /** The last submission was cut off, and nobody knows whether it went through. */
  readonly isUnsettled: boolean;
  /** How many products were found again when the program started, as long as that is worth telling. */
  readonly restored: number | null;
  /** The bill that was booked last, until the next one begins. */
  readonly booked: string;
}

export interface StockDraft extends StockFields, Pick<StockFormState, 'isSubmitting'> {
  readonly lines: CartLines;
  readonly requestId: string;
  /** Epoch milliseconds. */
  readonly updatedAt: number;
}

interface Booking extends Pick<BillBooking, 'success' | 'again'> {
  readonly send: (clientRequestId: string) => Promise<BookedDocument>;
}

const EMPTY = { remark: '', isUnsettled: false, restored: null } as const;

/** Goods of this shop that are counted or sent to another one, until that is booked. */
export abstract class StockForm implements ResumableForm<StockDraft> {
  abstract readonly noun: string;
  readonly store = new Store<StockFormState>({
    ...EMPTY,
    targetShopId: '',
    isSubmitting: false,
    booked: '',
  });
  readonly bill: BillModel;
  writeDown: () => Promise<void> = async () => undefined;
  protected readonly desk: InventoryDesk;
  private readonly request = new FormRequestId();
  /** Under way, or the last one. */
  private submission: Submission = new Submission(() => undefined);
  private updatedAt = 0;

  constructor(desk: InventoryDesk, scene: BillScene) {
    this.desk = desk;
    this.bill = new BillModel(scene, null, () => this.store.get().isSubmitting, desk.setError);
    this.subscribe(() => {
      this.updatedAt = Date.now();
    });
    desk.till.subscribe(() => this.followMerges());
  }

  get isEmpty(): boolean {
    return this.bill.lines.length === 0;
  }

  get draft(): StockDraft | null {
    const { remark, targetShopId, isSubmitting } = this.store.get();
    if (this.isEmpty && !remark.trim()) return null;
    const requestId = this.request.current;
    const { updatedAt, bill } = this;
    return { lines: bill.lines, remark, targetShopId, isSubmitting, requestId, updatedAt };
  }

  readonly subscribe = (listener: () => void): (() => void) =>
    subscribeAll([this.store, this.bill.store], listener);

  /** Goes on with what the program was ended over. If that was while it was booked, sending it again tells. */
  resume({ lines, requestId, isSubmitting, updatedAt, ...fields }: StockDraft): void {
    this.request.resume(requestId);
    this.take(lines, { ...fields, isUnsettled: isSubmitting });
    this.updatedAt = updatedAt;
  }

  /** The content of another form takes the place of this one's. */
  protected take(lines: CartLines, fields: Partial<StockFormState>): void {
    this.store.set({ ...fields, restored: lines.length });
    this.bill.replace(lines);
    this.followMerges();
  }

  change(fields: Partial<StockFields>): void {
    if (!this.store.get().isSubmitting) this.store.set(fields);
  }

  /** The state to go back to when a scan was typed into one of the fields. */
  remember(): () => void {
    const { remark } = this.store.get();
    const takeBack = this.bill.remember();
    return () => {
      this.store.set({ remark });
      takeBack();
    };
  }

  /** Answers whether the product is on the bill. */
  async add(product: PickerProduct): Promise<boolean> {
    // What is taken while a bill is being submitted belongs to the next one.
    if (this.store.get().isSubmitting && !(await this.submission.isBooked)) return false;
    this.desk.clearMessages();
    this.store.set({ booked: '' });
    this.bill.add(product);
    return true;
  }

  /** An empty form, whose bill is a new one. The next goods often go the same way. */
  readonly reset = (): void => {
    this.store.set(EMPTY);
    this.bill.replace([]);
    this.request.rotate();
  };

  /**
   * Does what leads to the booking, and says what it answers: what the user has to look at first. The form takes no changes
   * meanwhile, and no second submission.
   */
  protected async submitting(work: () => Promise<string | null>): Promise<void> {
    if (this.store.get().isSubmitting) return;
    const submission = new Submission(() => this.store.set({ isSubmitting: false }));
    this.submission = submission;
    this.store.set({ isSubmitting: true, booked: '' });
    const problem = await work().finally(() => submission.end(false));
    if (problem) this.desk.refuse(problem, this);
  }

  /** Takes in how the goods are packed now, and answers their stock as far as it can be read. */
  protected async readStock(): Promise<{ readonly stock: CurrentStock; readonly problem: string | null }> {
    const { products, problem } = await this.bill.followPacks();
    const skus = products.flatMap((product) => product.skus);
    return { stock: new Map(skus.map(({ businessId, stock }) => [businessId, stock])), problem };
  }

  protected async book({ send, ...booking }: Booking): Promise<void> {
    const { desk, request, submission } = this;
    await bookBill({ desk, form: this, request, submission, send: () => send(request.current), ...booking });
  }

  private followMerges(): void {
    // What may be booked is sent again as it was.
    const { isSubmitting, isUnsettled } = this.store.get();
    if (!isSubmitting && !isUnsettled) this.bill.followMerges(this.desk.till.get().mergedGoods);
  }
}
