import { boolean, creationTime, date, model, number, text } from '@marwinto/object-store';
import { synchronised } from './columns.ts';

/** A tenant, whose id is the `tenant_id` of all other tables. */
export class Tenant extends model('tenants', {
  name: text,
  status: text,
  voice_input_enabled: boolean,
  is_deleted: boolean,
  last_modified: date.readonly,
}) {}

export class Shop extends model('shops', {
  ...synchronised,
  name: text,
  code: text.optional,
  status: text,
  is_default: boolean,
  is_headquarters: boolean,
  phone: text.optional,
  mobile: text.optional,
  address: text.optional,
  created_by: text.optional,
}) {}

export class WarehouseLocation extends model('warehouse_locations', {
  ...synchronised,
  shop_id: text,
  name: text,
  type: text,
  parent_id: text.optional,
  sort_order: number,
  is_default: boolean,
  status: text,
  remark: text.optional,
}) {}

export class User extends model('users', {
  tenant_id: text,
  name: text,
  status: text,
  is_deleted: boolean,
  last_modified: date.readonly,
}) {}

export class Role extends model('roles', {
  ...synchronised,
  name: text,
  code: text.optional,
  /** JSON: a list of permission codes. */
  permissions: text,
  is_system: boolean,
  description: text.optional,
}) {
  get permissionsArray(): string[] {
    const permissions = parseJson(this.permissions);
    return Array.isArray(permissions) ? permissions.filter((code) => typeof code === 'string') : [];
  }
}

export class UserShop extends model('user_shops', {
  ...synchronised,
  user_id: text,
  shop_id: text,
  role_id: text,
  is_default: boolean,
  created_by: text.optional,
}) {
  get user() {
    return this.related(User, this.userId);
  }

  get shop() {
    return this.related(Shop, this.shopId);
  }

  get role() {
    return this.related(Role, this.roleId);
  }
}

export class OperationLog extends model('operation_logs', {
  ...synchronised,
  user_id: text,
  operation_type: text,
  module: text,
  action: text,
  resource_type: text,
  resource_id: text.indexed,
  /** JSON: an object, or empty when there is nothing to tell. */
  changes: text.optional,
  /** The log is listed by this time, so an entry that the server has not seen yet needs one too. */
  operated_at: creationTime.indexed,
}) {
  get parsedChanges(): unknown {
    return this.changes ? parseJson(this.changes) : undefined;
  }

  setChanges(changes: object) {
    this.changes = JSON.stringify(changes);
  }
}

export class PrintTemplate extends model('print_templates', {
  ...synchronised,
  name: text,
  template_type: text,
  paper_size: text,
  /** JSON: the paper size and what is printed on it. */
  content: text,
  is_default: boolean,
}) {}

/** Sales that other clients have put aside. */
export class SalesDraftRecord extends model('sales_drafts', {
  ...synchronised,
  shop_id: text,
  status: text,
  expires_at: number.optional,
  created_by: text.optional,
  deleted_by: text.optional,
  deleted_at: number.optional,
  payload_json: text,
  summary_json: text.optional,
}) {}

/** The conflicts that older versions kept as drafts. They are only removed now. */
export class Draft extends model('drafts', {
  type: text.trimmed,
  bill_no: text.trimmed,
  data: text.trimmed,
  reason: text.trimmed,
  server_version: text.trimmed.named('serverHead'),
  conflict_status: text.trimmed,
  conflict_table: text.trimmed,
  header_record_id: text.trimmed,
  source_record_ids: text.trimmed,
  snapshot_status: text.trimmed,
  created_at: date,
  updated_at: date,
}) {}

/** Unused: the application's window keeps the login. */
export class Session extends model('sessions', {
  tenant_id: text,
  user_id: text,
  token: text,
  expires_at: number.optional,
  last_active_at: number.optional,
  is_revoked: boolean,
  device_id: text.optional,
  device_type: text.optional,
  ip_address: text.optional,
  user_agent: text.optional,
  created_at: creationTime,
}) {}

/** A user's questions about the business and their answers. They never leave the device. */
export class AiConversation extends model('ai_conversations', {
  tenant_id: text,
  user_id: text,
  /** The beginning of the first question; empty before there is one. */
  title: text.optional,
  summary: text.optional,
  created_at: creationTime,
  updated_at: date.readonly,
}) {}

export class AiMessage extends model('ai_messages', {
  conversation_id: text.indexed,
  /** 'user' for a question, anything else for an answer. */
  role: text,
  content: text,
  /** JSON: the request as the server took it. */
  turn_json: text.optional,
  /** JSON: a list of the answer's cards. */
  cards_json: text.optional,
  created_at: creationTime,
}) {}

function parseJson(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}
