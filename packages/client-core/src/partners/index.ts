export type { ContactDependencies } from './contact-writes.ts';
export { type CustomerCreateOrGetInput, CustomerService } from './customers.ts';
export { DuplicatePartnerError, findSupplierByName } from './duplicates.ts';
export * from './partner-list.ts';
export * from './partner-save.ts';
export { generateUniqueCustomerPhone } from './placeholder-phone.ts';
export type { CustomerProfile, SupplierProfile } from './profiles.ts';
export * from './quick-catalog.ts';
export { type SupplierOpeningInput, SupplierService } from './suppliers.ts';
