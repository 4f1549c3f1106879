import { recordSessionDiagnostic } from '@marwinto/client-core/diagnostics';
import {
  type AcceptedPreorderSale,
  AppAuthApi,
  type AppVersionPolicyCheckOptions,
  type AppVersionPolicyCheckResult,
  buildSessionPermissionsFingerprint,
  createAuthSessionGuard,
  type LoginData,
  type PreorderCheckoutInput,
  V2Client,
  type V2Transport,
} from '@marwinto/client-core/server';
import { createPostLoginSyncGate } from '@marwinto/client-core/sync';
import type { SessionSnapshot, TicketPrintContext } from '@marwinto/shared/bridge';
import {
  type AppPlatform,
  isAccessRevokedApiError,
  isUnauthorizedHttpError,
  setInitialPasswordSchema,
  type V2BootstrapData,
} from '@marwinto/shared/server-api';
import type { SyncTransport } from '../../worker/messages.ts';
import type { CommandSender, JsonRequest, JsonSender } from '../http/index.ts';
import {
  type AuthContext,
  bootstrapScopeKey,
  type CredentialStore,
  clearTenantCaches,
  confirmPreorderCheckoutInSession,
  createServerClients,
  createTenantCaches,
  ensureTicketPrintContextInSession,
  isCompleteLogin,
  isGranted,
  type MediaCacheSlot,
  type PreorderAttempt,
  resolvePermissionContext,
  restoreSettings,
  type ServerClients,
  SessionChangedError,
  SubmissionKeys,
  shopsOfTenant,
  type TenantCaches,
} from '../services/index.ts';
import { createJsonTransport } from './json-transport.ts';
import { describeSession } from './snapshot.ts';
import { restoreLogin, storeLogin } from './stored-login.ts';
import { createSyncTransport } from './sync-transport.ts';
import { createVersionGate, type VersionGate, type VersionGateOptions } from './version-gate.ts';

const STARTUP_SESSION_CHECK_TIMEOUT_MS = 10_000;

type User = LoginData['user'];

export interface DesktopSessionOptions extends VersionGateOptions {
  readonly storage: CredentialStore;
  /** Without this storage the tenant's settings are forgotten with the end of the program. */
  readonly settingsStorage?: CredentialStore;
  readonly request: JsonSender;
  /** Sends commands. Without it they go out through `request`. */
  readonly v2Request?: CommandSender;
  /** Called after the server has refused the login and the session has forgotten it. */
  readonly onRevoked: (refusal: unknown, ended: LoginData | null) => void;
  readonly deviceId: string;
  /** 0 waits for ever. */
  readonly sessionCheckTimeoutMs?: number;
}

/**
 * Holds the signed-in account. All requests to the server go out through it. A change of the user or the shop raises
 * the guard's generation, and answers to earlier questions aren't used after that.
 */
export class DesktopSession {
  readonly platform: AppPlatform;
  readonly clients: ServerClients;
  readonly versionGate: VersionGate;
  readonly guard = createAuthSessionGuard();
  /** Pending until the first synchronisation after a login. */
  readonly gate = createPostLoginSyncGate();
  readonly caches: TenantCaches;
  readonly submissionKeys = new SubmissionKeys();
  readonly preorderAttempts = new Map<string, PreorderAttempt>();
  mediaCache: MediaCacheSlot | undefined;

  private readonly options: DesktopSessionOptions;
  private held: LoginData | null;
  private isVerified: boolean;
  private lastPermissionsFingerprint: string | undefined;
  private lastRefusal: { readonly generation: number; readonly refusal: unknown } | undefined;

  constructor(options: DesktopSessionOptions) {
    this.options = options;
    this.platform = options.platform;
    this.caches = createTenantCaches(options.settingsStorage);
    this.clients = createServerClients(this.createTransport(), options.platform, (effect) => {
      if (effect.kind === 'force_upgrade') this.reportVersionGateForceRequired(effect.policy ?? null);
    });
    this.versionGate = createVersionGate(this.clients.v2Client, options);

    const restored = restoreLogin(options.storage);
    this.held = restored?.data ?? null;
    this.isVerified = restored?.verified ?? false;
    if (restored) {
      this.gate.markPending();
      restoreSettings(this.caches);
    }
  }

  get loginData(): LoginData | null {
    return this.held;
  }

  /** Whether the server has confirmed the login for this shop, so that it also counts without the server. */
  get verified(): boolean {
    return this.isVerified;
  }

  snapshot(): SessionSnapshot | null {
    return this.held && describeSession(this.held, this.gate.isPending());
  }

  getAuthContext(): AuthContext | undefined {
    if (!isCompleteLogin(this.held)) return undefined;
    const { token, user } = this.held;
    return { token, tenantId: user.tenantId, userId: user.id, shopId: user.shopId };
  }

  async sendCode(phone: string): Promise<void> {
    await this.clients.api.sendSmsCode(phone, 'login');
  }

  async login(phone: string, code: string, deviceId: string): Promise<SessionSnapshot> {
    if (this.held) throw new Error('请先退出当前账号');
    const generation = this.guard.getGeneration();
    const data = await this.clients.api.smsLogin(phone, code, deviceId);
    if (!this.guard.isGenerationCurrent(generation)) throw new SessionChangedError();
    this.startGeneration('auth_session_login');
    this.clients.v2Client.resetEffects();
    this.lastPermissionsFingerprint = undefined;
    storeLogin(this.options.storage, data);
    this.gate.markPending();
    this.held = data;
    return describeSession(data, true);
  }

  /** Asks the server about the login. Without an answer the login stays as it is, so that the till opens offline. */
  async check(): Promise<SessionSnapshot | null> {
    if (!this.held) return null;
    const generation = this.guard.getGeneration();
    const { sessionCheckTimeoutMs = STARTUP_SESSION_CHECK_TIMEOUT_MS } = this.options;
    const limit = new AbortController();
    const timer =
      sessionCheckTimeoutMs > 0 &&
      setTimeout(() => limit.abort(new Error('startup_session_check_timeout')), sessionCheckTimeoutMs);
    try {
      const { data } = await this.clients.v2Client.bootstrap({
        platform: this.platform,
        cacheScopeKey: bootstrapScopeKey(this.held),
        signal: limit.signal,
      });
      if (this.guard.isGenerationCurrent(generation)) this.applyPermissions(data);
    } catch (error) {
      const isRefused = isUnauthorizedHttpError(error) || isAccessRevokedApiError(error);
      if (isRefused && this.guard.isGenerationCurrent(generation)) this.endRevokedLogin(error);
    } finally {
      if (timer) clearTimeout(timer);
    }
    return this.snapshot();
  }

  async switchShop(targetShopId: string): Promise<SessionSnapshot | null> {
    if (!isCompleteLogin(this.held)) throw new Error('请先完成登录');
    const { user } = this.held;
    if (!shopsOfTenant(user).some(({ id }) => id === targetShopId)) {
      throw new Error('当前账号无权切换到该门店');
    }
    this.startGeneration('auth_shop_switched');
    this.updateUser({ ...user, shopId: targetShopId });
    return this.snapshot();
  }

  /** Reads the user's shops again, after one was opened or renamed. */
  async refreshProfileShops(signal?: AbortSignal): Promise<SessionSnapshot | null> {
    const generation = this.guard.getGeneration();
    const { user } = await this.clients.api.getAuthProfile(signal);
    if (this.guard.isGenerationCurrent(generation) && isCompleteLogin(this.held)) {
      this.updateUser({ ...user, shopId: this.held.user.shopId });
    }
    return this.snapshot();
  }

  requireActiveShopId(permission?: string, permissionMessage?: string): string {
    if (!isCompleteLogin(this.held) || !this.isVerified) throw new Error('请先登录当前账号');
    const { shopId } = this.held.user;
    if (!shopId) throw new Error('请先选择当前门店');
    if (permission && permissionMessage && !isGranted(resolvePermissionContext(this.held), permission)) {
      throw new Error(permissionMessage);
    }
    return shopId;
  }

  async setupInitialPassword({ password }: { readonly password: string }): Promise<SessionSnapshot | null> {
    if (!this.held?.needsPasswordSetup) throw new Error('当前账号无需设置初始密码');
    setInitialPasswordSchema.parse({ password, confirmPassword: password });
    const generation = this.guard.getGeneration();
    await this.clients.api.setInitialPassword(password);
    if (!this.guard.isGenerationCurrent(generation)) throw new SessionChangedError();
    this.held = { ...this.held, needsPasswordSetup: false };
    this.remember(false);
    return await this.check();
  }

  /** Takes over what the server says about the user. */
  updateUser(user: User, verified = this.isVerified): void {
    if (!this.held) return;
    this.held = { ...this.held, user };
    this.remember(verified);
  }

  remember(verified: boolean): void {
    if (!this.held) return;
    this.isVerified = verified;
    storeLogin(this.options.storage, this.held, verified);
  }

  /** Ends the login here, whether or not the server can be reached. */
  logout(): void {
    const { held } = this;
    try {
      this.forget();
    } finally {
      if (held) void this.endOnServer(held);
    }
  }

  forget(): void {
    this.startGeneration('auth_session_invalidated');
    this.clients.v2Client.resetEffects();
    this.isVerified = false;
    this.lastPermissionsFingerprint = undefined;
    this.held = null;
    this.preorderAttempts.clear();
    this.submissionKeys.clear();
    this.gate.markPending();
    try {
      this.options.storage.clear();
    } finally {
      clearTenantCaches(this.caches);
    }
  }

  endRevokedLogin(refusal?: unknown): void {
    const { held } = this;
    this.lastRefusal = { generation: this.guard.getGeneration(), refusal };
    try {
      this.forget();
    } catch (error) {
      // The file stays, but the login in it is no longer valid.
      recordSessionDiagnostic('session.login_not_removed', { error });
    }
    this.options.onRevoked(refusal, held);
  }

  /** Why the server ended the login of that generation, if it did. */
  refusalOf(generation: number): unknown {
    return this.lastRefusal?.generation === generation ? this.lastRefusal.refusal : undefined;
  }

  checkAppVersionPolicy(
    signal?: AbortSignal,
    options?: AppVersionPolicyCheckOptions,
  ): Promise<AppVersionPolicyCheckResult | null> {
    return this.versionGate.check(signal, options);
  }

  reportVersionGateForceRequired(policy: object | null): void {
    this.versionGate.requireUpgrade(policy);
  }

  /** Sends in the name of the current user and shop. A change of either ends the request. */
  readonly requestJson = (request: JsonRequest): Promise<unknown> =>
    this.sendAs(this.held, request, this.options.request);

  /** The transport of one run of the worker, which works for one user in one shop. */
  createSyncTransport(generation: number, shopId: string): SyncTransport {
    return createSyncTransport({
      requestJson: this.requestJson,
      v2Client: this.clients.v2Client,
      deviceId: this.options.deviceId,
      isCurrent: () => this.guard.isGenerationCurrent(generation) && this.held?.user.shopId === shopId,
    });
  }

  /** The transport for data that the server still takes from a user whose login it has ended. */
  createTransportOfEnded(login: LoginData): SyncTransport {
    return createSyncTransport({
      requestJson: (request) => this.sendAs(login, request, this.options.request),
      v2Client: this.clients.v2Client,
      deviceId: this.options.deviceId,
      isCurrent: () => true,
    });
  }

  ensureTicketPrintContext(): Promise<TicketPrintContext> {
    return ensureTicketPrintContextInSession(this);
  }

  confirmPreorderCheckout(
    key: string,
    prepare: () => Promise<PreorderCheckoutInput>,
  ): Promise<AcceptedPreorderSale> {
    return confirmPreorderCheckoutInSession(this, key, prepare);
  }

  /** Ends the login on the server in the background. A failure is only recorded. */
  private async endOnServer(login: LoginData): Promise<void> {
    try {
      await new AppAuthApi(new V2Client({ transport: this.createTransport(() => login) })).logout();
    } catch (error) {
      recordSessionDiagnostic('session.server_not_told', { error });
    }
  }

  private createTransport(getLogin = () => this.held): V2Transport {
    const { request: sendJson, v2Request } = this.options;
    if (!v2Request) return createJsonTransport((request) => this.sendAs(getLogin(), request, sendJson));
    return { request: (request) => this.sendAs(getLogin(), request, v2Request) };
  }

  private async sendAs<Request extends { readonly signal?: AbortSignal | undefined }, Answer>(
    login: LoginData | null,
    request: Request,
    send: (request: Request, token?: string, shopId?: string) => Promise<Answer>,
  ): Promise<Answer> {
    const { controller, cleanup } = this.guard.createLinkedAbortController(request.signal);
    try {
      const { token, user } = login ?? {};
      return await send({ ...request, signal: controller.signal }, token, user?.shopId);
    } finally {
      cleanup();
    }
  }

  /** The generation goes first, so that the failures of the ended requests are recognised as old. */
  private startGeneration(reason: string): void {
    this.guard.bumpGeneration();
    this.guard.abortActiveRequests(reason);
    this.clients.v2Client.clearBootstrapCache();
  }

  private applyPermissions({ session, shops }: V2BootstrapData): void {
    const fingerprint = buildSessionPermissionsFingerprint(session);
    if (!fingerprint || fingerprint === this.lastPermissionsFingerprint || !isCompleteLogin(this.held))
      return;
    // A shop that the user has lost stays the current one until the user leaves it: sales from there may still wait.
    this.updateUser({ ...this.held.user, shops });
    this.lastPermissionsFingerprint = fingerprint;
  }
}
