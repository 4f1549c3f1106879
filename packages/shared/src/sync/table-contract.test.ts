import { expect, it } from 'vitest';
import { COMMON_FK_FIELDS, getTableContract } from './table-contract.ts';

it('tells of every table what its records must carry', () => {
  expect(getTableContract('tenants')).toMatchObject({ requiresTenantId: false, strategy: 'LWW' });
  expect(getTableContract('product_skus')).toMatchObject({
    requiresTenantId: true,
    requiresEventTypeOnly: true,
    requiresEventSourcingFields: false,
    requiresBusinessId: true,
    requiresSortOrder: false,
    entityKeyField: 'businessId',
  });
  expect(getTableContract('sales_order_details')).toEqual({
    table: 'sales_order_details',
    strategy: 'DOCUMENT_EVENT_SOURCED',
    fkFields: COMMON_FK_FIELDS,
    dateFields: expect.arrayContaining(['billDate', 'startedAt']),
    requiresTenantId: true,
    requiresEventTypeOnly: false,
    requiresEventSourcingFields: true,
    requiresBusinessId: false,
    requiresSortOrder: true,
    entityKeyField: 'billNo',
  });
});
