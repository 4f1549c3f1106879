/*
 * Puts the settings client in front of a recorded server and looks at both ends: the headers and
 * parameters that reach the transport, and the values or errors that come back to the caller. A
 * test passes a single answer to the server, which repeats it for as many requests as the test
 * makes. The cases cover the shop header, the idempotency key, the comparison of print switches
 * and the two forms of the availability call.
 */
import { bootstrap } from '@marwinto/shared/server-api/testing';
import { describe, expect, it } from 'vitest';
import { AppSystemSettingsApi } from './settings.ts';
import { recordedServer, success } from './testing/recorded-server.ts';

const print = {
  salesReceiptFooterContact: '',
  showCumulativeDebt: true,
  showRepurchaseMark: false,
  showCustomerPhone: false,
};

describe('the settings client', () => {
  it('names a shop only when there is one', async () => {
    const value = { markupRatePercent: 50, tailDigit: 8, configured: true };
    const { client, requests } = recordedServer([success({ section: 'purchase-pricing', value })]);
    const api = new AppSystemSettingsApi(client);
    // An empty shop id has to count as no shop, so this request must go out without the header.
    await api.getPurchasePricingSettings('');
    await api.updatePurchasePricingSettings({ markupRatePercent: 50, tailDigit: 8 }, 'shop');
    expect(requests.map(({ headers }) => headers['x-shop-id'])).toEqual([undefined, 'shop']);
  });

  it('draws a key for each change, unless it is given one', async () => {
    const { client, requests } = recordedServer([success({ section: 'barcode', value: { enabled: true } })]);
    const api = new AppSystemSettingsApi(client);
    await api.updateBarcodeSettings({ enabled: true });
    await api.updateBarcodeSettings({ enabled: true });
    await api.patchSection('barcode', { enabled: true }, { idempotencyKey: 'key' });
    const keys = requests.map(({ headers }) => headers['Idempotency-Key']);
    // The two drawn keys differ from one another and from 'key'. A key shared by both updates
    // would leave the set with two entries.
    expect(new Set(keys).size).toBe(3);
    expect(keys[2]).toBe('key');
  });

  it('notices a print switch that the server dropped', async () => {
    const { client } = recordedServer([success({ section: 'print', value: print })]);
    const api = new AppSystemSettingsApi(client);
    const body = { salesReceiptFooterContact: '' };
    // The body sets no switch, so there is nothing to compare and the answer is returned as it
    // came.
    expect(await api.updatePrintSettings(body)).toMatchObject(print);
    // Two switches differ from the answer here: false was asked and true came back, then the
    // reverse. The first one in the order of the list decides the message.
    await expect(
      api.updatePrintSettings({ ...body, showCumulativeDebt: false, showCustomerPhone: true }),
    ).rejects.toThrow('服务器未保存累计欠款打印设置');
  });

  it('reads whether WeChat can be used from the bootstrap', async () => {
    const { client, requests } = recordedServer([success(bootstrap)]);
    const api = new AppSystemSettingsApi(client);
    const { signal } = new AbortController();
    await api.getWechatMpAvailability(signal);
    // The same signal now travels inside an options object. Both forms must hand it to the
    // transport, and this one adds the platform.
    expect(await api.getWechatMpAvailability({ signal, platform: 'windows' })).toEqual({
      available: false,
      reason: 'db_not_ready',
    });
    expect(requests).toMatchObject([{ signal }, { signal, params: { platform: 'windows' } }]);
  });
});
