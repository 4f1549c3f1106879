import { addQuantities } from '@marwinto/shared/money';
import {
  formatDocumentQuantityTotalsByBillNo,
  type QuantityUnitItem,
  type SalesExchangePieceCounts,
} from '@marwinto/shared/units';

export type ExchangePieces = SalesExchangePieceCounts;

export interface ExchangeQuantityLine extends QuantityUnitItem {
  readonly billNo: string;
  readonly quantity: number;
}

/** How much each exchange took back and gave out, by bill number. */
export function buildExchangeQuantityMap(
  returnLines: readonly ExchangeQuantityLine[],
  outLines: readonly ExchangeQuantityLine[],
): ReadonlyMap<string, ExchangePieces> {
  const returned = sumByBillNo(returnLines);
  const out = sumByBillNo(outLines);
  const returnTexts = formatDocumentQuantityTotalsByBillNo(returnLines);
  const outTexts = formatDocumentQuantityTotalsByBillNo(outLines);
  return new Map(
    Array.from(new Set([...returned.keys(), ...out.keys()]), (billNo) => [
      billNo,
      {
        returnQuantity: returned.get(billNo) ?? 0,
        outQuantity: out.get(billNo) ?? 0,
        weighedReturnQuantityText: returnTexts.get(billNo),
        weighedOutQuantityText: outTexts.get(billNo),
      },
    ]),
  );
}

function sumByBillNo(lines: readonly ExchangeQuantityLine[]): ReadonlyMap<string, number> {
  const groups = Map.groupBy(lines, ({ billNo }) => billNo);
  return new Map(
    Array.from(groups, ([billNo, ofBill]) => [
      billNo,
      addQuantities(...ofBill.map(({ quantity }) => quantity)),
    ]),
  );
}

export interface ExchangeDetailRow {
  readonly bill_no: string;
  readonly quantity: number | null;
  readonly pack_unit_name: string | null;
  readonly pack_ratio: number | null;
  readonly is_pack_price: boolean | null;
}

export function buildExchangeQuantityMapFromDetails(
  returnDetails: readonly ExchangeDetailRow[],
  outDetails: readonly ExchangeDetailRow[],
): ReadonlyMap<string, ExchangePieces> {
  return buildExchangeQuantityMap(returnDetails.map(toQuantityLine), outDetails.map(toQuantityLine));
}

function toQuantityLine(row: ExchangeDetailRow): ExchangeQuantityLine {
  return {
    billNo: row.bill_no,
    quantity: row.quantity ?? 0,
    packUnitName: row.pack_unit_name,
    packRatio: row.pack_ratio,
    isPackPrice: row.is_pack_price ?? false,
  };
}
