/*
 * Turns the steps of an account's life into named commands and queries on a V2Client, which does
 * the sending. The client's promises are passed on or lightly reshaped, so failures reach the
 * caller as they come. The kind of device is fixed when the object is made and goes along with
 * each sign-in and registration, while the platform is used for the bootstrap. An AbortSignal can
 * be handed to each call.
 */
import {
  type AppPlatform,
  type AuthDeviceType,
  defaultGenerateRequestId,
  type Invitation,
  invitationDtoSchema,
  type TenantFeatureFlags,
  type V2BootstrapData,
  type V2EndpointInput,
  type V2EndpointOutput,
} from '@marwinto/shared/server-api';
import { z } from 'zod';
import type { V2Client } from './command-client.ts';

export interface AppAuthApiOptions {
  readonly deviceType?: AuthDeviceType;
  readonly platform?: AppPlatform | undefined;
}

export type LoginData = V2EndpointOutput<'auth.loginSms'>;
export type SmsPurpose = V2EndpointInput<'auth.sendSmsCode'>['purpose'];

export interface SmsCodeResult {
  readonly sent: boolean;
  /**
   * Carries the same value as sent.
   */
  readonly success: boolean;
  readonly message: string;
}

export interface SessionStatus {
  readonly sessionState: V2BootstrapData['session']['state'];
  readonly userLastModified?: string | undefined;
  readonly permissionsRevision: string;
  readonly pendingInvitationsCount: number;
  readonly tenantFeatureFlags?: TenantFeatureFlags | undefined;
}

/** The server's commands for an account: sign in and out, its profile and its invitations. */
export class AppAuthApi {
  private readonly client: V2Client;
  private readonly deviceType: AuthDeviceType;
  private readonly platform: AppPlatform | undefined;

  constructor(client: V2Client, { deviceType = 'mobile', platform }: AppAuthApiOptions = {}) {
    this.client = client;
    this.deviceType = deviceType;
    this.platform = platform;
  }

  login(username: string, password: string, deviceId: string, signal?: AbortSignal): Promise<LoginData> {
    const { deviceType } = this;
    return this.client.command(
      'auth.loginPassword',
      { username, password, deviceId, deviceType },
      { signal },
    );
  }

  async sendSmsCode(phone: string, purpose?: SmsPurpose, signal?: AbortSignal): Promise<SmsCodeResult> {
    const { sent, message } = await this.client.command('auth.sendSmsCode', { phone, purpose }, { signal });
    return { sent, success: sent, message };
  }

  smsLogin(phone: string, code: string, deviceId: string, signal?: AbortSignal): Promise<LoginData> {
    const { deviceType } = this;
    return this.client.command('auth.loginSms', { phone, code, deviceId, deviceType }, { signal });
  }

  /**
   * The inviter's phone comes before the signal, so a caller who has only a signal must pass
   * undefined in between.
   */
  smsRegister(
    phone: string,
    code: string,
    deviceId: string,
    inviterPhone?: string,
    signal?: AbortSignal,
  ): Promise<LoginData> {
    const { deviceType } = this;
    const input = { phone, code, inviterPhone, deviceId, deviceType };
    return this.client.command('auth.registerSms', input, { signal });
  }

  async setInitialPassword(password: string, signal?: AbortSignal): Promise<void> {
    // The server's input has a confirmation field, which is filled from the same value. Comparing
    // two typed passwords is up to the caller.
    await this.client.command('auth.setPassword', { password, confirmPassword: password }, { signal });
  }

  async logout(signal?: AbortSignal): Promise<void> {
    // Signing out may itself be refused because the session has expired. The usual reaction to
    // that is switched off here, and the caller decides what the rejection means.
    await this.client.command('auth.logout', {}, { signal, skipSessionSideEffects: true });
  }

  async deleteAccount(signal?: AbortSignal): Promise<void> {
    await this.client.command('auth.deleteAccount', {}, { signal, skipSessionSideEffects: true });
  }

  async checkSessionStatus(signal?: AbortSignal): Promise<SessionStatus> {
    // The refresh is forced because a stored bootstrap could still show an old session state or
    // old permissions.
    const { data } = await this.client.bootstrap({ platform: this.platform, forceRefresh: true, signal });
    // Only state gets another name; the other fields are passed on as they are. A session with
    // state active and permissionsRevision 6 becomes one with sessionState active and
    // permissionsRevision 6.
    const { state, ...session } = data.session;
    return { sessionState: state, ...session };
  }

  getAuthProfile(signal?: AbortSignal): Promise<V2EndpointOutput<'auth.getProfile'>> {
    return this.client.query('auth.getProfile', {}, { signal });
  }

  async listMyInvitations(signal?: AbortSignal): Promise<Invitation[]> {
    const { invitations } = await this.client.query('auth.listInvitations', {}, { signal });
    // parse throws at the first list with an entry that breaks the schema, so one bad invitation
    // fails the whole call and no partial list is returned.
    return z.array(invitationDtoSchema).parse(invitations);
  }

  /**
   * The default key is drawn anew for each call. A caller who repeats an attempt and wants it to
   * count as the same one must pass the earlier key.
   */
  async acceptInvitation(
    id: string,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<void> {
    await this.client.command('auth.acceptInvitation', { id }, { signal, idempotencyKey });
  }

  /**
   * Follows the same rule for its key as accepting does.
   */
  async declineInvitation(
    id: string,
    signal?: AbortSignal,
    idempotencyKey = defaultGenerateRequestId(),
  ): Promise<void> {
    await this.client.command('auth.declineInvitation', { id }, { signal, idempotencyKey });
  }
}
