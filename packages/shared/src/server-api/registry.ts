/*
 * Gathers the contracts of the server API into one constant list and derives from it both the
 * compile-time types and the runtime lookup, so the two stay in step. The tuple gives a union of
 * contract types, which is keyed by each contract's `name` to type an endpoint's input and output.
 * On loading, the same tuple is turned into an object by name. Callers that know the name at
 * compile time get the exact contract from it, while a name that arrives as plain text must pass
 * an own-key check first.
 */
import type { z } from 'zod';
import * as account from './account-contracts.ts';
import { bootstrapContract } from './bootstrap.ts';
import type { V2Contract, V2ContractKind } from './envelopes.ts';
import * as media from './media-contracts.ts';
import * as mini from './mini-program-contracts.ts';
import * as organisation from './organisation-contracts.ts';
import * as recognition from './recognition-contracts.ts';
import { settingsGetContract, settingsPatchContract } from './settings-contracts.ts';
import * as share from './share-contracts.ts';
import * as trades from './trades.ts';

/**
 * Being listed here is what makes a contract's name part of `V2EndpointName` and puts it in the
 * list and the lookup; importing its module does neither. Names must be unique, since the lookup
 * is keyed by them.
 */
const CONTRACTS = [
  bootstrapContract,
  settingsGetContract,
  settingsPatchContract,
  account.authSendSmsCodeContract,
  account.authLoginSmsContract,
  account.authRegisterSmsContract,
  account.authLoginPasswordContract,
  account.authSetPasswordContract,
  account.authGetProfileContract,
  account.authCreateTenantContract,
  account.authLogoutContract,
  account.authDeleteAccountContract,
  account.authListInvitationsContract,
  account.authAcceptInvitationContract,
  account.authDeclineInvitationContract,
  account.systemAppVersionPolicyContract,
  organisation.orgListStaffContract,
  organisation.orgGetStaffContract,
  organisation.orgAddStaffContract,
  organisation.orgUpdateStaffContract,
  organisation.orgDeleteStaffContract,
  organisation.orgUpdateStaffShopRolesContract,
  organisation.orgListRolesContract,
  organisation.orgCreateRoleContract,
  organisation.orgUpdateRoleContract,
  organisation.orgDeleteRoleContract,
  organisation.orgGetPermissionTreeContract,
  organisation.orgCreateShopContract,
  organisation.orgUpdateShopContract,
  organisation.orgListInvitationsContract,
  organisation.orgRevokeInvitationContract,
  media.mediaCreateUploadSessionContract,
  media.mediaCompleteUploadContract,
  media.mediaGetAccessUrlsContract,
  media.mediaGetAccessUrlsBatchContract,
  media.newArrivalsGetFeedContract,
  media.newArrivalsGetMineContract,
  media.newArrivalsGetByIdContract,
  media.newArrivalsGetMediaAccessUrlContract,
  media.newArrivalsRecordViewContract,
  media.newArrivalsCreatePostContract,
  media.newArrivalsUpdatePostContract,
  media.newArrivalsDeletePostContract,
  share.shareCreateCustomerStatementContract,
  share.shareGetPublicStatementContract,
  share.shareCreateDocumentTicketContract,
  share.wechatMpGetCustomerBindingContract,
  share.wechatMpGetCustomerBindQrContract,
  share.wechatMpRevokeCustomerBindingContract,
  share.wechatMpReopenCustomerBindingContract,
  recognition.aiChatContract,
  recognition.aiSuggestProductNamesContract,
  recognition.ocrRecognizePurchaseTableContract,
  recognition.ocrRecognizeSalesOrderContract,
  mini.miniLoginContract,
  mini.miniListMerchantsContract,
  mini.miniListMeDocumentsContract,
  mini.miniListDocumentsContract,
  mini.miniGetDocumentDetailContract,
  mini.miniGetDocumentDetailByTicketContract,
  mini.miniGetStatementContract,
  mini.miniListGoodsProductsContract,
  mini.miniListGoodsProductSkusContract,
  mini.miniListGoodsDocumentsContract,
  mini.miniGetOrderCatalogContract,
  mini.miniGetOrderSubmissionContract,
  mini.miniSubmitOrderContract,
  trades.preorderCountContract,
  trades.preorderListContract,
  trades.preorderGetContract,
  trades.preorderPickupContract,
  trades.preorderSaveContract,
  trades.preorderCancelContract,
  trades.preorderCheckoutContract,
  trades.retailCreateSaleContract,
  trades.retailCancelSaleContract,
  trades.retailCreateExchangeContract,
  trades.retailCancelExchangeContract,
  trades.retailTopUpContract,
  trades.retailCancelReceiptContract,
  trades.retailAdjustPointsContract,
] as const;

type Contract = (typeof CONTRACTS)[number];
/**
 * Keys each member of the union by its own `name`, so that indexing with `'settings.get'` gives
 * the type of `settingsGetContract` and not the whole union.
 */
type ContractsByName = { readonly [Each in Contract as Each['name']]: Each };

export type V2EndpointName = Contract['name'];
export type V2EndpointNameOf<Kind extends V2ContractKind> = Extract<
  Contract,
  { readonly kind: Kind }
>['name'];
/** The input as callers may pass it: fields with a default can be left out. */
export type V2EndpointInput<Name extends V2EndpointName> = z.input<ContractsByName[Name]['input']>;
/**
 * The output as it is after parsing, with defaults filled in, in contrast to the input type above.
 */
export type V2EndpointOutput<Name extends V2EndpointName> = z.output<ContractsByName[Name]['output']>;

/**
 * Widened to the general contract type, for code that walks the endpoints and needs no exact
 * types.
 */
export const API_V2_ENDPOINT_LIST: readonly V2Contract[] = CONTRACTS;

/**
 * `Object.fromEntries` loses the link between a key and the type of its value, hence the cast,
 * which the compiler can't check. Of two contracts with one name the later would win here, while
 * the list would still hold both.
 */
export const API_V2_ENDPOINTS = Object.fromEntries(
  CONTRACTS.map((contract) => [contract.name, contract]),
) as unknown as ContractsByName;

/**
 * Relies on the type of `name` alone and checks nothing at run time; text from outside belongs in
 * `findV2EndpointContract`.
 */
export function getV2EndpointContract<Name extends V2EndpointName>(name: Name): ContractsByName[Name] {
  return API_V2_ENDPOINTS[name];
}

export function findV2EndpointContract(name: string): V2Contract | undefined {
  return isEndpointName(name) ? API_V2_ENDPOINTS[name] : undefined;
}

/**
 * Asks for an own key because a plain `in` would also accept inherited ones: `'constructor'` would
 * then pass as an endpoint.
 */
function isEndpointName(name: string): name is V2EndpointName {
  return Object.hasOwn(API_V2_ENDPOINTS, name);
}
