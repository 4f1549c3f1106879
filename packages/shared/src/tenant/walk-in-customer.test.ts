/*
 * Tests how the walk-in customer is recognised by its phone and kept from being changed, deleted
 * or imitated. The table checks the decisions that evaluateDefaultCustomerWrite returns, and the
 * tests after it check the assert functions, which throw instead. The fixtures differ in what they
 * share with the preset row: walkIn has its name and phone, namesake its name, customer neither.
 */
import { expect, it } from 'vitest';
import {
  assertDefaultCustomerCreatable,
  assertDefaultCustomerMutable,
  type DefaultCustomerWrite,
  evaluateDefaultCustomerWrite,
  isDefaultCustomerByRecord,
  isReservedDefaultCustomerPhone,
  isWalkInRetailSnapshot,
} from './walk-in-customer.ts';

const PHONE = '13900000000';
const OTHER = '13800138000';
const walkIn = { name: '散户', phone: PHONE };
const namesake = { name: '散户', phone: OTHER };
const customer = { name: '王姐', phone: OTHER };

/**
 * Written out rather than built with defaultCustomerProtectedMessage, so that a change of wording
 * there fails a test.
 */
const PHONE_TAKEN = '该手机号为系统预置「散户」专用，不可占用';
const NAME_TAKEN = '「散户」是系统预置客户，不可占用该名称';
const UNCHANGEABLE = '「散户」是系统预置客户，不可修改';
const UNDELETABLE = '「散户」是系统预置客户，不可删除';

it('compares stored phones as they stand and input trimmed', () => {
  expect(isReservedDefaultCustomerPhone(`${PHONE} `)).toBe(true);
  expect(isDefaultCustomerByRecord({ phone: `${PHONE} ` })).toBe(false);
  expect(isDefaultCustomerByRecord(undefined)).toBe(false);
});

it('takes a sale without a customer for a walk-in sale', () => {
  // An absent snapshot means a walk-in sale, but an empty one is a customer without a phone and
  // does not.
  expect([undefined, {}, walkIn, customer].map(isWalkInRetailSnapshot)).toEqual([true, false, true, false]);
});

// A row without a message expects the write to be allowed. A field is named when the input
// collides with the preset phone or name, and left out when the stored row is itself the walk-in
// customer. That stored phone is looked at first, so even an update that changes nothing is
// refused.
it.each<[string, DefaultCustomerWrite, string?, string?]>([
  ['creating the walk-in customer', { operation: 'create', incoming: { name: ' 散户 ', phone: PHONE } }],
  [
    'creating another with its phone',
    { operation: 'create', incoming: { ...customer, phone: PHONE } },
    PHONE_TAKEN,
    'phone',
  ],
  ['creating another with its name', { operation: 'create', incoming: namesake }, NAME_TAKEN, 'name'],
  ['creating any other', { operation: 'create', incoming: customer }],
  ['an update without change', { operation: 'update', incoming: walkIn, existing: walkIn }, UNCHANGEABLE],
  [
    'an update that deletes',
    { operation: 'update', incoming: { ...walkIn, isDeleted: true }, existing: walkIn },
    UNDELETABLE,
  ],
  ['deleting it', { operation: 'delete', incoming: walkIn, existing: walkIn }, UNDELETABLE],
  ['deleting a namesake', { operation: 'delete', incoming: namesake, existing: namesake }],
  ['giving a namesake its phone', { operation: 'update', incoming: walkIn, existing: namesake }],
  [
    'giving another its phone',
    { operation: 'update', incoming: { ...customer, phone: PHONE }, existing: customer },
    PHONE_TAKEN,
    'phone',
  ],
  [
    'renaming another to it',
    { operation: 'update', incoming: namesake, existing: customer },
    NAME_TAKEN,
    'name',
  ],
  ['keeping the name of a namesake', { operation: 'update', incoming: namesake, existing: namesake }],
])('decides on %s', (_, write, message, field) => {
  const decision = evaluateDefaultCustomerWrite(write);
  expect(decision).toEqual(message ? { ok: false, message, ...(field && { field }) } : { ok: true });
});

it('never lets an ordinary creation make the walk-in customer', () => {
  const refused = { name: 'DefaultCustomerProtectedError', code: 'SYSTEM_SEED_PROTECTED' };
  // evaluateDefaultCustomerWrite would allow this create, since phone and name both match; the
  // assert refuses it and names the phone because it checks that first.
  expect(() => assertDefaultCustomerCreatable(walkIn)).toThrow(
    expect.objectContaining({ ...refused, message: PHONE_TAKEN, field: 'phone' }),
  );
  expect(() => assertDefaultCustomerCreatable(namesake)).toThrow(expect.objectContaining({ field: 'name' }));
  expect(() => assertDefaultCustomerCreatable(customer)).not.toThrow();
});

it('fills a patch up from the stored row', () => {
  // The patch brings a harmless name, but the stored phone already settles the refusal.
  expect(() => assertDefaultCustomerMutable(walkIn, 'update', { name: '王姐' })).toThrow(UNCHANGEABLE);
  expect(() => assertDefaultCustomerMutable(walkIn, 'delete')).toThrow(UNDELETABLE);
  expect(() => assertDefaultCustomerMutable(customer, 'update', { phone: PHONE })).toThrow(PHONE_TAKEN);
  // An empty name is not nullish, so it is not filled up from the row. The write still passes,
  // because the stored name is the preset one and such a row may take the phone.
  expect(() => assertDefaultCustomerMutable(namesake, 'update', { name: '', phone: PHONE })).not.toThrow();
  // The missing name is filled up with the stored 散户, which the row already had, so it does not
  // count as taking it.
  expect(() => assertDefaultCustomerMutable(namesake, 'update', { phone: OTHER })).not.toThrow();
});
