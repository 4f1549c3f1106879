import { matchesPermission } from '@marwinto/shared/access';
import { isNetworkUnreachableError, isUnauthorizedHttpError } from '@marwinto/shared/server-api';
import type { SessionGuardHost } from './hosts.ts';
import { type PermissionContext, resolvePermissionContext } from './permission-context.ts';

/** Thrown when the user or the shop has changed, so that the answer to an older question isn't used. */
export class SessionChangedError extends Error {
  override readonly name = 'SessionChangedError';

  constructor() {
    super('会话已切换，请重试');
  }
}

/** Runs a request of the signed-in user. A failure names what the user wanted to do. */
export async function runSessionGuardedRequest<Result>(
  host: SessionGuardHost,
  requiredPermission: string | null,
  forbiddenMessage: string,
  offlineMessage: string,
  work: (context: PermissionContext) => Promise<Result>,
): Promise<Result> {
  const generation = host.guard.getGeneration();
  const context = resolvePermissionContext(host.loginData);
  if (requiredPermission && !isGranted(context, requiredPermission)) throw new Error(forbiddenMessage);
  try {
    return await inSameSession(host, generation, () => work(context));
  } catch (error) {
    throw isNetworkUnreachableError(error) ? new Error(offlineMessage, { cause: error }) : error;
  }
}

/** Resolves with the answer, unless the session has changed meanwhile. A refused login ends the session. */
export async function inSameSession<Result>(
  host: SessionGuardHost,
  generation: number,
  work: () => Promise<Result>,
): Promise<Result> {
  let result: Result;
  try {
    result = await work();
  } catch (error) {
    if (!host.guard.isGenerationCurrent(generation)) throw new SessionChangedError();
    if (isUnauthorizedHttpError(error)) host.endRevokedLogin(error);
    throw error;
  }
  if (!host.guard.isGenerationCurrent(generation)) throw new SessionChangedError();
  return result;
}

/** Reads the result of a command that was carried out. A failed reading must not look like a failed command. */
export async function readAfterCommand<Data>(known: Data, read: () => Promise<Data>): Promise<Data> {
  try {
    return await read();
  } catch (error) {
    if (error instanceof SessionChangedError) throw error;
    return known;
  }
}

export function isGranted({ isSuperAdmin, permissions }: PermissionContext, code: string): boolean {
  return isSuperAdmin || matchesPermission(permissions, code);
}
