import type {
  ArrivalFeedFilter,
  ArrivalFeedPage,
  ArrivalInput,
  ArrivalPost,
  ArrivalSettings,
} from '@marwinto/shared/bridge';
import { newArrivalsCreatePostSchema, newArrivalsFeedQuerySchema } from '@marwinto/shared/server-api';
import { z } from 'zod';
import { runSessionGuardedRequest } from './guarded-requests.ts';
import type { MediaAiHost } from './hosts.ts';

const BROWSE = 'new_arrivals.view';
const NOT_BROWSING = '无权查看同行动态';
const READ_OFFLINE = '查看上新需要联网';
const PUBLISH = 'new_arrivals.create';
const NOT_PUBLISHING = '没有发布权限';

const idSchema = z.guid();

export async function peerArrivalFeedInSession(
  host: MediaAiHost,
  input: ArrivalFeedFilter = {},
): Promise<ArrivalFeedPage> {
  const { cursor, ...filters } = newArrivalsFeedQuerySchema.parse(input);
  return await runSessionGuardedRequest(host, BROWSE, NOT_BROWSING, READ_OFFLINE, () =>
    host.clients.arrivalsApi.getFeed(cursor, filters),
  );
}

export function myArrivalsInSession(host: MediaAiHost, cursor?: string): Promise<ArrivalFeedPage> {
  return runSessionGuardedRequest(host, PUBLISH, NOT_PUBLISHING, READ_OFFLINE, () =>
    host.clients.arrivalsApi.getMine(cursor),
  );
}

export function arrivalDetailInSession(host: MediaAiHost, id: string): Promise<ArrivalPost> {
  return runSessionGuardedRequest(host, BROWSE, NOT_BROWSING, READ_OFFLINE, async () => {
    const post = await host.clients.arrivalsApi.getDetail(id);
    // A failure to count the reader is no reason to keep the post from this reader.
    const viewCount = await host.clients.arrivalsApi.recordView(id).then(
      (counted) => counted.viewCount,
      () => post.viewCount,
    );
    return { ...post, viewCount };
  });
}

export async function saveArrivalInSession(
  host: MediaAiHost,
  { id, body }: ArrivalInput,
): Promise<ArrivalPost> {
  const post = newArrivalsCreatePostSchema.parse(body);
  return await runSessionGuardedRequest(host, PUBLISH, NOT_PUBLISHING, '发布上新需要联网', () =>
    id
      ? host.clients.arrivalsApi.updatePost(idSchema.parse(id), post)
      : host.clients.arrivalsApi.createPost(post),
  );
}

export function deleteArrivalInSession(host: MediaAiHost, id: string): Promise<void> {
  return runSessionGuardedRequest(host, PUBLISH, NOT_PUBLISHING, '删除上新需要联网', () =>
    host.clients.arrivalsApi.deletePost(id),
  );
}

export function arrivalSettingsInSession(host: MediaAiHost): Promise<ArrivalSettings> {
  return runSessionGuardedRequest(host, BROWSE, NOT_BROWSING, READ_OFFLINE, () =>
    host.clients.arrivalsApi.getTenantSettings(),
  );
}

export async function setArrivalVisibilityInSession(
  host: MediaAiHost,
  value: boolean,
): Promise<ArrivalSettings> {
  const visibleToPeers = z.boolean().parse(value);
  return await runSessionGuardedRequest(host, PUBLISH, NOT_PUBLISHING, '保存设置需要联网', () =>
    host.clients.arrivalsApi.updateTenantSettings({ visibleToPeers }),
  );
}
