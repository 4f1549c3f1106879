/** From the key that submits a form until its bill is booked, or isn't. */
export class Submission {
  readonly isBooked: Promise<boolean>;
  private readonly settle: (isBooked: boolean) => void;
  private readonly onEnd: () => void;
  private isOver = false;

  constructor(onEnd: () => void) {
    const { promise, resolve } = Promise.withResolvers<boolean>();
    this.isBooked = promise;
    this.settle = resolve;
    this.onEnd = onEnd;
  }

  /** Only the first word counts: the next submission may be under way already. */
  end(isBooked: boolean): void {
    if (this.isOver) return;
    this.isOver = true;
    this.onEnd();
    this.settle(isBooked);
  }
}
