import type { AccountServices, Invitation, OperationLogEntry, OperatorName } from '@marwinto/shared/bridge';
import { account } from '../../account.ts';
import { Desk, Store } from '../../state/index.ts';

export interface AccountServicesState {
  /** Undefined until they are read. */
  readonly services: AccountServices | undefined;
  readonly operators: readonly OperatorName[];
  /** An empty text asks for all of them. */
  readonly module: string;
  readonly userId: string;
  readonly entries: readonly OperationLogEntry[];
}

const FAILURE = '账号服务读取失败';
const MOST_ENTRIES = 100;

/** The invitations for the account, and the log of changes in the business. */
export class AccountServicesModel {
  readonly store = new Store<AccountServicesState>({
    services: undefined,
    operators: [],
    module: '',
    userId: '',
    entries: [],
  });
  readonly desk = new Desk(FAILURE);

  async read(): Promise<void> {
    await this.run(async () => this.store.set({ services: await account.readAccountServices() }));
  }

  async readOperators(): Promise<void> {
    // If the names can't be read, the log is shown all the same.
    const operators = await account.listOperatorNames().catch(() => []);
    this.store.set({ operators });
  }

  async respond({ id }: Invitation, accept: boolean): Promise<void> {
    await this.run(async () => {
      const invitations = await account.respondInvitation({ invitationId: id, accept });
      const { services } = this.store.get();
      if (services) {
        const status = { ...services.status, pendingInvitationsCount: invitations.length };
        this.store.set({ services: { ...services, status, invitations } });
      }
      this.desk.setStatus(accept ? '邀请已接受，请重新登录' : '已拒绝邀请');
    });
  }

  async queryLogs(): Promise<void> {
    const { module, userId } = this.store.get();
    await this.run(async () => {
      const entries = await account.listOperationLogs({
        ...(module && { module }),
        ...(userId && { userId }),
        limit: MOST_ENTRIES,
      });
      this.store.set({ entries });
    });
  }

  private async run(work: () => Promise<void>): Promise<void> {
    if (!this.desk.isBusy) await this.desk.run(FAILURE, work);
  }
}
