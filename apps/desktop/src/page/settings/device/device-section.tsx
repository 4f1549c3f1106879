/*
 * Shows the printer and scanner settings above a bar that saves them or prints a test page. Both
 * parts work on the device record in settings.values, and a draft of it is what lets the save
 * button act. Saving and testing go through the same address check. Its result, and whether a test
 * page was asked for, are kept here because the bar sets them while the printer part displays
 * them.
 */
import { useEffect, useState } from 'react';
import {
  Button,
  leadFieldsToCorner,
  Messages,
  PanelBody,
  PanelHeader,
  Pill,
  Place,
  Settle,
  Toolbar,
  Total,
} from '../../controls/index.ts';
import { UnreadNotice, useStore } from '../../state/index.ts';
import type { Settings } from '../settings.ts';
import { PrinterPart } from './printer-part.tsx';
import { isNetworkTransport, lacksPrinter } from './printers.ts';
import { ScannerPart } from './scanner-part.tsx';

const IPV4 = /^(\d{1,3}\.){3}\d{1,3}$/;

/** The printer and the scanner of this computer. */
export function DeviceSection({ settings }: { readonly settings: Settings }) {
  const { view, drafts, refusal } = useStore(settings.store);
  // Either desk can have something to report: the bar shows the status of saving first, and that
  // of trying only while the first is empty.
  const saving = useStore(settings.deviceDesk.store);
  const trying = useStore(settings.printerDesk.store);
  const [isAddressMissing, setIsAddressMissing] = useState(false);
  /** Whether a test page was asked for, so that the user stands before the printer and looks what comes out. */
  const [isTested, setIsTested] = useState(false);
  const { device } = settings.values;
  // The presence of a draft counts here; nothing is compared with the saved values.
  const isChanged = drafts.device !== undefined;

  useEffect(() => {
    // If this fails, the settings come with the server's answer.
    settings.readDevice().catch(() => undefined);
  }, [settings]);

  // Runs the work unless a network transport lacks a well-formed address. With any other transport
  // networkHost is ignored, so an old or empty one holds nothing up. The flag is set either way,
  // which means that a corrected address loses its error at the next submit and not while it is
  // typed.
  function submit(work: () => void): void {
    const isMissing = isNetworkTransport(device.transport) && !IPV4.test(device.networkHost.trim());
    setIsAddressMissing(isMissing);
    if (!isMissing) work();
  }

  return (
    <>
      <Place label="打印与扫码" surface="workspace" onKeyDown={leadFieldsToCorner}>
        <PanelHeader
          title="打印与扫码"
          actions={
            <Button
              variant="ghost"
              size="sm"
              disabled={trying.isBusy}
              onClick={() => void settings.findPrinters()}
            >
              重新查找打印机
            </Button>
          }
        />
        <PanelBody>
          <PrinterPart settings={settings} isAddressMissing={isAddressMissing} isTested={isTested} />
          <ScannerPart settings={settings} />
        </PanelBody>
        <Messages>
          <UnreadNotice
            error={refusal?.section === 'device' ? (refusal.message ?? '') : ''}
            onRead={() => settings.store.set({ refusal: undefined })}
          />
        </Messages>
      </Place>
      <Settle
        rows={1}
        label="保存"
        total={
          <Total
            size="s"
            label={isChanged ? '有修改未保存' : '只对这台电脑有效'}
            action="保存设备设置"
            isWaiting={!isChanged}
            disabled={saving.isBusy}
            onClick={() => submit(() => void settings.saveDevice())}
          />
        }
      >
        <Toolbar>
          <Pill role="status">{saving.status || trying.status}</Pill>
          {/* The button keeps the keyboard, because one test page follows another. */}
          <Button
            disabled={view && lacksPrinter(device, view)}
            onClick={() =>
              submit(() => {
                // Set before the outcome is known, since the hints are for the case that no paper
                // comes out. Nothing sets it back while the section stays mounted.
                setIsTested(true);
                void settings.printTestPage();
              })
            }
          >
            打印测试页
          </Button>
        </Toolbar>
      </Settle>
    </>
  );
}
