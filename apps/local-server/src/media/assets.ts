/*
 * Keeps each picture as a file named by its id, with its record in the `assets` table, and hands
 * out signed addresses for reading and writing it. An upload needs a saved record that isn't
 * `ready` yet: a PUT to a write address checks the bytes against that record, puts the file in
 * place and saves the type that was found. `answer` goes by the signature instead of a login, so
 * it looks records up by id without a tenant. File and record are written separately, which is why
 * a delivery checks for both.
 */
import { createHmac, timingSafeEqual } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { MediaAssetDto } from '@marwinto/shared/server-api';
import type { Backend } from '../backend.ts';
import { type Answer, type HttpRequest, json } from '../http/exchange.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import { findPictureType } from './picture-type.ts';

type Purpose = 'read' | 'write';

export const NO_PICTURE = '只能上传 JPEG、PNG 或 WebP 图片';

/** The stored record of a picture; its addresses are made anew each time. */
export interface StoredAsset
  extends Pick<MediaAssetDto, 'id' | 'scope' | 'status' | 'mimeType' | 'sizeBytes' | 'originalKey'> {
  readonly tenantId: string;
}

/**
 * One hour: an address made at 1,000,000 runs out at 4,600,000, and from that very millisecond
 * `answer` refuses it.
 */
const ADDRESS_LIFETIME_MS = 60 * 60 * 1000;
/**
 * Lets only hex digits and dashes through, so an id from an address has no slash or dot that could
 * lead `fileOf` out of the folder.
 */
const PATH = /^\/media\/([0-9a-f-]{36})$/;

/** Keeps the pictures of products as files. An address works without a login, until it runs out. */
export class Assets {
  private readonly backend: Backend;
  private readonly folder: string;
  private readonly baseUrl: () => string;
  /** Signs the addresses, which therefore end with the process that made them. */
  private readonly secret: string;

  constructor(backend: Backend, options: { readonly folder: string; readonly baseUrl: () => string }) {
    this.backend = backend;
    this.folder = options.folder;
    this.baseUrl = options.baseUrl;
    this.secret = backend.random.token();
    mkdirSync(options.folder, { recursive: true });
  }

  /**
   * Id, tenant and status go into columns and the rest into the JSON of `value`; `lookUp` joins
   * them again. A second save with the same id replaces the whole record.
   */
  save({ id, tenantId, status, ...asset }: StoredAsset): void {
    this.backend.database.run(
      'insert or replace into assets (id, tenant_id, status, value) values (?, ?, ?, ?)',
      id,
      tenantId,
      status,
      JSON.stringify(asset),
    );
  }

  /** Stores a picture that the server brings itself, without an upload. */
  store(asset: Omit<StoredAsset, 'status' | 'sizeBytes'>, bytes: Uint8Array): void {
    // The file goes first, so a failed write leaves no new record that says `ready`.
    writeFileSync(this.fileOf(asset.id), bytes);
    this.save({ ...asset, status: 'ready', sizeBytes: bytes.length });
  }

  /** Finds a picture of the tenant, or of any tenant when none is given. */
  find(id: string, tenantId?: string): StoredAsset {
    const asset = this.lookUp(id);
    // Another tenant's picture gets the same answer as one that doesn't exist.
    if (!asset || (tenantId !== undefined && asset.tenantId !== tenantId)) throw notFound('图片不存在');
    return asset;
  }

  lookUp(id: string): StoredAsset | undefined {
    const row = this.backend.database.get('select tenant_id, status, value from assets where id = ?', id);
    if (!row) return undefined;
    const status = row.status === 'ready' ? 'ready' : 'pending';
    return { id, tenantId: String(row.tenant_id), status, ...JSON.parse(String(row.value)) };
  }

  describe({ tenantId: _, ...asset }: StoredAsset): MediaAssetDto {
    const originalUrl = this.addressOf(asset.id, 'read');
    return { ...asset, provider: 's3', bucket: 'local', originalUrl, thumbnailUrl: originalUrl };
  }

  addressOf(id: string, purpose: Purpose): string {
    const expiresAt = this.backend.now() + ADDRESS_LIFETIME_MS;
    const signature = this.sign(id, purpose, expiresAt);
    return `${this.baseUrl()}/media/${id}?expires=${expiresAt}&signature=${signature}`;
  }

  isUploaded(id: string): boolean {
    return existsSync(this.fileOf(id));
  }

  async answer(request: HttpRequest): Promise<Answer> {
    const { pathname, searchParams } = request.url;
    const id = PATH.exec(pathname)?.[1];
    const purpose = request.method === 'PUT' ? 'write' : 'read';
    const expiresAt = Number(searchParams.get('expires'));
    const signature = searchParams.get('signature') ?? '';
    // The purpose is part of what is signed, so an address for reading fails for a PUT. So is the
    // time, so a later `expires` put into an old address no longer fits its signature.
    if (!id || !isSame(signature, this.sign(id, purpose, expiresAt)) || expiresAt <= this.backend.now()) {
      return json(403, { code: 'FORBIDDEN', message: '图片地址已失效' });
    }
    return purpose === 'write' ? await this.receive(id, request) : this.deliver(id);
  }

  private async receive(id: string, request: HttpRequest): Promise<Answer> {
    const asset = this.find(id);
    if (asset.status === 'ready') throw new Refusal(409, 'CONFLICT', '图片已上传完成');
    const bytes = await request.bytes();
    if (bytes.length !== asset.sizeBytes) throw new Refusal(400, 'VALIDATION_FAILED', '图片大小与声明不符');
    // The type is found from the bytes and replaces the declared one in the record; the request's
    // content-type header isn't consulted.
    const mimeType = findPictureType(bytes);
    if (!mimeType) throw new Refusal(422, 'VALIDATION_FAILED', NO_PICTURE);
    // A reader never finds half a picture, not even after a power cut.
    writeFileSync(`${this.fileOf(id)}.part`, bytes, { flush: true });
    renameSync(`${this.fileOf(id)}.part`, this.fileOf(id));
    // The status is left as it was, so the same address can take another upload until the record
    // is saved as `ready` or the address runs out.
    this.save({ ...asset, mimeType });
    return { status: 200 };
  }

  private deliver(id: string): Answer {
    const { mimeType } = this.find(id);
    if (!this.isUploaded(id)) throw notFound('图片不存在');
    const headers = {
      'content-type': mimeType,
      'content-security-policy': "default-src 'none'",
      'x-content-type-options': 'nosniff',
    };
    return { status: 200, headers, body: readFileSync(this.fileOf(id)) };
  }

  private fileOf(id: string): string {
    return join(this.folder, id);
  }

  /**
   * `addressOf` and `answer` must pass the same three values in the same form, because the
   * signature is computed again for comparison and stored nowhere.
   */
  private sign(id: string, purpose: Purpose, expiresAt: number): string {
    return createHmac('sha256', this.secret).update(`${purpose} ${id} ${expiresAt}`).digest('base64url');
  }
}

function isSame(left: string, right: string): boolean {
  return left.length === right.length && timingSafeEqual(Buffer.from(left), Buffer.from(right));
}
