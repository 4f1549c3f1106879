import type { NewArrivalFeedItem, NewArrivalPost, NewArrivalsFeedData } from '@marwinto/shared/server-api';
import type { Backend } from '../backend.ts';
import type { Call, Handlers } from '../http/call.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import { loadSettings } from '../settings/handlers.ts';
import { readSection } from '../settings/sections.ts';
import type { Parameter, SqlRow } from '../store/index.ts';
import type { Assets } from './assets.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

interface StoredPost extends Omit<NewArrivalPost, 'mediaAssets' | 'shopName' | 'contact'> {
  readonly mediaAssetIds: readonly string[];
  /** The users who have seen the post, each of whom counts once. */
  readonly viewers: readonly string[];
}

type PostText = Pick<NewArrivalPost, 'title' | 'description' | 'marketplace' | 'category' | 'shopAddress'>;

/** The posts by which shops show each other their new goods. */
export function newArrivalHandlers(backend: Backend, assets: Assets) {
  const { database, rows, random, now } = backend;

  const list = (condition: string, ...parameters: readonly Parameter[]) =>
    database.all(`select number, value from posts where ${condition} order by number desc`, ...parameters);
  const find = (id: string): StoredPost => {
    const [row] = list('id = ?', id);
    if (!row) throw notFound('该新款已删除');
    return readPost(row);
  };
  const findOwn = (id: string, { user }: Call): StoredPost => {
    const post = find(id);
    if (post.tenantId !== user.tenantId) throw notFound('该新款已删除');
    return post;
  };
  const findVisible = (id: string, call: Call): StoredPost => {
    const post = find(id);
    if (!isVisible(post, call)) throw notFound('该新款已删除');
    return post;
  };
  const isVisible = ({ tenantId, shopId }: StoredPost, { user }: Call) =>
    tenantId === user.tenantId ||
    readSection('new-arrivals', loadSettings(backend, tenantId), shopId)?.visibleToPeers === true;
  const save = (post: StoredPost) => {
    database.run('update posts set value = ? where id = ?', JSON.stringify(post), post.id);
    return describe(post);
  };
  const shopOf = ({ tenantId, shopId }: StoredPost) => rows.get('shops', tenantId, shopId);
  const requireOwnPictures = (ids: readonly string[], { user }: Call) => {
    const isReady = (id: string) => assets.find(id, user.tenantId).status === 'ready';
    if (!ids.every(isReady)) throw new Refusal(409, 'CONFLICT', '图片尚未上传完成');
  };

  const describe = ({ mediaAssetIds, viewers, ...post }: StoredPost): NewArrivalPost => {
    const shop = shopOf({ mediaAssetIds, viewers, ...post });
    const phone = String(shop?.phone || shop?.mobile || '');
    return {
      ...post,
      mediaAssets: mediaAssetIds.map((id) => assets.describe(assets.find(id))),
      shopName: String(shop?.name ?? ''),
      contact: phone ? { phone } : {},
      viewCount: viewers.length,
    };
  };
  const describeBriefly = (post: StoredPost): NewArrivalFeedItem => {
    const { id, title, mediaAssets, shopName, marketplace, category, shopAddress, publishedAt } =
      describe(post);
    return {
      id,
      title,
      cover: mediaAssets[0] ?? null,
      shopName,
      marketplace,
      category,
      shopAddress,
      publishedAt,
    };
  };
  const pageOf = (
    found: readonly SqlRow[],
    limit: number,
    suits: (post: StoredPost) => boolean = () => true,
  ): NewArrivalsFeedData => {
    const suitable = found.filter((row) => suits(readPost(row)));
    const page = suitable.slice(0, limit);
    return {
      items: page.map((row) => describeBriefly(readPost(row))),
      nextCursor: suitable.length > limit ? String(page.at(-1)?.number) : null,
    };
  };
  const before = (cursor: string | undefined) => Number(cursor ?? Number.MAX_SAFE_INTEGER) || 0;

  return {
    'newArrivals.getFeed': ({ limit, cursor, daysAgo, marketplace, category }, call) =>
      pageOf(
        list('number < ?', before(cursor)),
        limit,
        (post) =>
          isVisible(post, call) &&
          (!daysAgo || Date.parse(post.publishedAt) >= now() - daysAgo * DAY_MS) &&
          (!marketplace || post.marketplace === marketplace) &&
          (!category || post.category === category),
      ),
    'newArrivals.getMine': ({ limit, cursor }, { user }) =>
      pageOf(list('number < ? and tenant_id = ?', before(cursor), user.tenantId), limit),
    'newArrivals.getById': ({ id }, call) => describe(findVisible(id, call)),
    'newArrivals.getMediaAccessUrl': ({ id, assetId }, call) => {
      if (!findVisible(id, call).mediaAssetIds.includes(assetId)) throw notFound('图片不存在');
      return { asset: assets.describe(assets.find(assetId)) };
    },
    'newArrivals.recordView': ({ id }, call) => {
      const post = findVisible(id, call);
      const viewers = [...new Set([...post.viewers, call.user.userId])];
      return { viewCount: save({ ...post, viewers }).viewCount };
    },
    'newArrivals.createPost': ({ mediaAssetIds, clientRequestId, ...input }, call) => {
      const { tenantId, userId: createdBy } = call.user;
      const requestId = clientRequestId ? `${tenantId} ${clientRequestId}` : null;
      const [known] = requestId ? list('request_id = ?', requestId) : [];
      if (known) return describe(readPost(known));
      requireOwnPictures(mediaAssetIds, call);
      const createdAt = new Date(now()).toISOString();
      const post: StoredPost = {
        ...textOf(input),
        id: random.id(),
        tenantId,
        shopId: call.shop.id,
        createdBy,
        mediaAssetIds,
        status: 'published',
        publishedAt: createdAt,
        createdAt,
        viewCount: 0,
        viewers: [],
      };
      database.run(
        'insert into posts (id, tenant_id, request_id, value) values (?, ?, ?, ?)',
        post.id,
        tenantId,
        requestId,
        JSON.stringify(post),
      );
      return describe(post);
    },
    'newArrivals.updatePost': ({ id, mediaAssetIds, ...input }, call) => {
      const post = findOwn(id, call);
      requireOwnPictures(mediaAssetIds, call);
      return save({ ...post, ...textOf(input), mediaAssetIds });
    },
    'newArrivals.deletePost': ({ id }, call) => {
      database.run('delete from posts where id = ?', findOwn(id, call).id);
      return { deleted: true };
    },
  } satisfies Handlers;
}

/** The texts of a post. An update replaces all of them, so a text that it leaves out is gone. */
function textOf({ title, description, marketplace, category, shopAddress }: PostText): PostText {
  return { title, description, marketplace, category, shopAddress };
}

function readPost({ value }: SqlRow): StoredPost {
  return JSON.parse(String(value));
}
