/*
 * Pins both profile field lists to their tables: once each column name is camel-cased, those left
 * over must be exactly these five in this order, so an unlisted new column breaks it.
 */
import { isOneOf, snakeToCamel } from '@marwinto/shared/text';
import { expect, it } from 'vitest';
import { Customer, Supplier } from '../database/index.ts';
import { CUSTOMER_PROFILE_FIELDS, SUPPLIER_PROFILE_FIELDS } from './profiles.ts';

it.each([
  [Customer, CUSTOMER_PROFILE_FIELDS],
  [Supplier, SUPPLIER_PROFILE_FIELDS],
])('lets users fill every column of a partner that the application does not fill', (model, fields) => {
  const others = Object.keys(model.table.columns)
    .map(snakeToCamel)
    .filter((column) => !isOneOf(fields, column));
  expect(others).toEqual(['tenantId', 'isDeleted', 'createdAt', 'lastModified', 'createdBy']);
});
