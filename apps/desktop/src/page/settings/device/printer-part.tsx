/*
 * Edits the printer half of the device record and keeps no state of its own. At each render the
 * selected options are derived from transport and printerName, and a pick is turned back into a
 * partial change that goes through settings.change. What a printer can do, and which advice to
 * give, is decided in printers.ts; advice that names another printer gets a button that takes it,
 * just as if it had been picked from the list.
 */
import { Button, Check, Choice, ChoiceField, Field, Fields, FormPart, Notice } from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import type { Settings } from '../settings.ts';
import type { SettingsValues } from '../settings-values.ts';
import {
  advisePrinter,
  choosePrinter,
  describeAutomaticChoice,
  formatPrinterOptionLabel,
  isNetworkTransport,
  isRawTransport,
  listTransports,
  sortByLikeliness,
} from './printers.ts';

/** Beside the printers of the computer, whose names have a mark before them. */
const AUTOMATIC = 'automatic';
const NETWORK = 'network';
/**
 * Keeps printers apart from the two fixed options: one that is called "network" gets the value
 * "=network".
 */
const MARK = '=';

/**
 * The options carry text while the record holds a number, so the paper choice below converts both
 * ways; any width other than 58 is shown as 80.
 */
const PAPERS = [
  { value: '58', label: '58 毫米' },
  { value: '80', label: '80 毫米' },
] as const;

export interface PrinterPartProps {
  readonly settings: Settings;
  /**
   * The result of the last submit, which may lag behind what is typed. It shows only while the
   * address field does.
   */
  readonly isAddressMissing: boolean;
  /** Whether a test page was asked for, so that the user stands before the printer and looks what comes out. */
  readonly isTested: boolean;
}

/** A printer is chosen by its name; a network printer needs its address alone. */
export function PrinterPart({ settings, isAddressMissing, isTested }: PrinterPartProps) {
  const { view } = useStore(settings.store);
  const { device } = settings.values;
  const { transport, printerName, networkHost, paperWidthMm } = device;
  // Empty until a view is there. A saved printerName still appears then, through the extra option
  // for a name that isn't in the list.
  const printers = view?.systemPrinterDetails ?? [];
  const isNetwork = isNetworkTransport(transport);
  // What remains is system_queue and bluetooth_reserved. Only with these can the user change
  // silentPrint; otherwise the box is ticked and locked.
  const isSystem = !isNetwork && !isRawTransport(transport);
  const change = (changes: Partial<SettingsValues['device']>) => settings.change('device', changes);
  // Without a view there is nothing to judge the choice by, so no advice is shown.
  const advice = view && advisePrinter(device, view);
  const { instead } = advice ?? {};

  // Turns an option's value back into changes. "=XP-80C" is looked up in the list, so that
  // transport and paper follow from that printer. The extra option of a printer that isn't listed
  // matches no branch and changes nothing. Both fixed options clear printerName. The automatic one
  // also replaces a network transport by system_queue, but keeps a raw one, because a raw
  // transport has an automatic target of its own.
  function choose(value: string): void {
    const chosen = printers.find(({ name }) => MARK + name === value);
    if (chosen) change(choosePrinter(chosen));
    else if (value === NETWORK) change({ transport: 'tcp_escpos', printerName: '' });
    else if (value === AUTOMATIC)
      change({ transport: isNetwork ? 'system_queue' : transport, printerName: '' });
  }

  return (
    <FormPart title="打印机">
      <Fields>
        <Field size="l" label="打印机">
          <select
            value={isNetwork ? NETWORK : printerName ? MARK + printerName : AUTOMATIC}
            onChange={(event) => choose(event.target.value)}
          >
            {sortByLikeliness(printers).map((printer) => (
              <option key={printer.name} value={MARK + printer.name}>
                {formatPrinterOptionLabel(printer)}
              </option>
            ))}
            {printerName && !printers.some(({ name }) => name === printerName) && (
              <option value={MARK + printerName}>{printerName}</option>
            )}
            <option value={NETWORK}>网口打印机（填地址）</option>
            <option value={AUTOMATIC}>{describeAutomaticChoice(device, view)}</option>
          </select>
        </Field>
        <Field label="打印方式">
          <select
            value={transport}
            onChange={(event) => {
              // Looking the value up, instead of casting the event's string, gives it its type and
              // lets only offered transports into the record.
              const chosen = listTransports(device, printers).find(
                ({ value }) => value === event.target.value,
              );
              if (chosen) change({ transport: chosen.value });
            }}
          >
            {listTransports(device, printers).map(({ value, label }) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </select>
        </Field>
        {isNetwork && (
          <Field
            size="l"
            label="打印机地址"
            hint="在打印机的自检页上，如 192.168.1.100"
            error={isAddressMissing ? '请输入网口打印机的 IPv4 地址' : undefined}
          >
            <input
              inputMode="decimal"
              autoComplete="off"
              value={networkHost}
              onChange={(event) => change({ networkHost: event.target.value })}
            />
          </Field>
        )}
      </Fields>
      {advice && (
        <Notice tone={instead && !printerName ? 'info' : 'warning'}>
          <p>{advice.text}</p>
          {instead && (
            <Button size="xs" onClick={() => change(choosePrinter(instead))}>
              {printerName ? '改用' : '就用它'}
            </Button>
          )}
        </Notice>
      )}
      {isTested && (
        <Notice>
          {isNetwork
            ? '没有出纸？看打印机是否开机、有纸、网线插紧，再核对地址。出来的是乱码，就换一种打印方式再试。'
            : '没有出纸？看打印机是否开机、有纸、USB 线插紧，再换一台打印机试试。出来的是乱码，就换一种打印方式再试。'}
        </Notice>
      )}
      <Fields>
        <ChoiceField label="纸宽">
          <Choice
            look="keys"
            label="纸宽"
            options={PAPERS}
            value={paperWidthMm === 58 ? '58' : '80'}
            onChange={(value) => change({ paperWidthMm: value === '58' ? 58 : 80 })}
          />
        </ChoiceField>
        <Check
          size="l"
          // Commands that go straight to the printer have no window to ask in.
          checked={device.silentPrint || !isSystem}
          disabled={!isSystem}
          onChange={(silentPrint) => change({ silentPrint })}
        >
          直接打印，不弹出窗口
        </Check>
      </Fields>
    </FormPart>
  );
}
