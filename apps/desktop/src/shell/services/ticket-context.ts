/*
 * Gathers the shop name, print settings and axis labels that a ticket needs from the login and the
 * tenant caches. One function only reads what is there; the other first fills gaps in the caches
 * from the server and then builds the context in the same way. What remains unknown is left out of
 * the result.
 */
import type { LoginData } from '@marwinto/client-core/server';
import type { TicketPrintContext } from '@marwinto/shared/bridge';
import type { SessionSettingsHost } from './hosts.ts';
import { currentShopOf, isCompleteLogin } from './permission-context.ts';
import type { TenantCaches } from './tenant-caches.ts';

/** The login's and the tenant's part of a ticket, as far as they are known here. */
export function buildTicketPrintContext(data: LoginData | null, caches: TenantCaches): TicketPrintContext {
  // Without a complete login there is no tenant to look up, so the context is empty.
  if (!isCompleteLogin(data)) return {};
  const { tenantId } = data.user;
  const shopName = currentShopOf(data.user)?.name;
  const print = caches.tenantPrintByTenant.get(tenantId);
  const specAxisLabels = caches.specAxisLabelsByTenant.get(tenantId);
  return {
    ...(shopName && { shopName }),
    ...(print && {
      showCumulativeDebt: print.showCumulativeDebt,
      salesReceiptFooterContact: print.salesReceiptFooterContact,
      showProductBarcode: print.showProductBarcode,
      showRepurchaseMark: print.showRepurchaseMark,
      showCustomerPhone: print.showCustomerPhone,
      ...(print.paymentQrPayload && { paymentQrPayload: print.paymentQrPayload }),
    }),
    ...(specAxisLabels && { specAxisLabels }),
  };
}

/** Builds the context after asking the server for what is missing. A ticket is also printed without that. */
export async function ensureTicketPrintContextInSession(
  host: SessionSettingsHost,
): Promise<TicketPrintContext> {
  const data = host.loginData;
  if (!isCompleteLogin(data)) return {};
  // A failure is swallowed here, and the context is built from what the caches hold.
  await fetchMissingSettings(host, data.user.tenantId).catch(() => undefined);
  return buildTicketPrintContext(data, host.caches);
}

async function fetchMissingSettings(
  { caches, clients: { settingsApi }, guard }: SessionSettingsHost,
  tenantId: string,
): Promise<void> {
  const generation = guard.getGeneration();
  const { tenantPrintByTenant, specAxisLabelsByTenant } = caches;
  // Only what isn't cached is requested, and both requests run at once. If either fails, neither
  // answer is stored, and the next ticket asks again.
  const [print, labels] = await Promise.all([
    tenantPrintByTenant.has(tenantId) ? undefined : settingsApi.getPrintSettings(),
    specAxisLabelsByTenant.has(tenantId) ? undefined : settingsApi.getSpecAxisLabelsSettings(),
  ]);
  // After a change of session the answers are dropped, so that they don't fill caches that may
  // have been cleared meanwhile.
  if (!guard.isGenerationCurrent(generation)) return;
  if (print) tenantPrintByTenant.set(tenantId, print);
  if (labels) specAxisLabelsByTenant.set(tenantId, labels);
}
