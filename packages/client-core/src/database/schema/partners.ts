import { date, model, number, text } from '@marwinto/object-store';
import { synchronised } from './columns.ts';

/** A deleted partner gives up its name, phone or member number, so that a new one can take it. */

export class Supplier extends model('suppliers', {
  ...synchronised,
  name: text.indexed,
  pinyin: text.optional,
  contact: text.optional,
  phone: text.optional.indexed,
  mobile: text.optional,
  email: text.optional,
  address: text.optional,
  bank_name: text.optional,
  bank_account: text.optional,
  remark: text.optional,
  created_by: text.optional,
}) {}

export class MemberLevel extends model('member_levels', {
  ...synchronised,
  name: text,
  discount: number,
  min_amount: number,
  points_rate: number,
  sort_order: number,
}) {}

export class Customer extends model('customers', {
  ...synchronised,
  name: text.indexed,
  pinyin: text.optional,
  /** Tells customers apart, here and on the server. */
  phone: text.indexed,
  mobile: text.optional,
  email: text.optional,
  address: text.optional,
  gender: text.optional,
  birthday: date.optional,
  member_level_id: text.optional,
  member_no: text.optional,
  /** JSON: a list of names of customer tags. */
  tags: text,
  remark: text.optional,
  credit_limit: number.optional,
  over_credit_action: text.optional,
  created_by: text.optional,
}) {}

export class CustomerTag extends model('customer_tags', {
  ...synchronised,
  name: text,
  sort_order: number,
  color: text.optional,
  description: text.optional,
}) {}
