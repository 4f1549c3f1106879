import { memo } from 'react';
import { Button, FigureText } from '../../controls/index.ts';
import { isHalfFilledRow, NumberFigure, type SkuDraftRow } from '../form/index.ts';
import { PRICE_DECIMALS } from '../product-texts.ts';

export type NameField = 'colorName' | 'sizeName';

export interface SkuRowProps {
  readonly row: SkuDraftRow;
  readonly index: number;
  /** Stands for the colour or the size that it lacks. */
  readonly onlyName: string | undefined;
  /** The first of its colour. */
  readonly isFirst: boolean;
  readonly hasOpeningStock: boolean;
  readonly showsCosts: boolean;
  readonly canRemove: boolean;
  /** How the tenant calls them. */
  readonly color: string;
  readonly size: string;
  /** Begins the ids of the lists of names. */
  readonly listId: string;
  readonly disabled: boolean;
  readonly onChange: (index: number, fields: Partial<SkuDraftRow>) => void;
  /** The user has typed a name and goes on. */
  readonly onNamed: (index: number, field: NameField) => void;
  readonly onRemove: (index: number) => void;
}

/** The row of one colour and size. The names of a SKU that exists can't be changed. */
export const SkuRow = memo((props: SkuRowProps) => {
  const { row, index, onlyName, isFirst, hasOpeningStock, showsCosts, canRemove, disabled } = props;
  const { onChange, onNamed, onRemove } = props;
  const nameOf = (label: string): string => `第${index + 1}行${label}`;
  const name = (field: NameField, label: string, list: string) =>
    row.businessId ? (
      <td data-kind="text">{row[field]}</td>
    ) : (
      <td>
        <FigureText
          placeholder={onlyName ?? label}
          aria-label={nameOf(label)}
          list={list}
          value={row[field]}
          onChange={(text) => onChange(index, { [field]: text })}
          onBlur={() => onNamed(index, field)}
        />
      </td>
    );
  const figure = (field: 'retailPrice' | 'costPrice' | 'initialQty', placeholder: string, label: string) => (
    <td>
      <NumberFigure
        placeholder={placeholder}
        aria-label={nameOf(label)}
        decimals={field === 'initialQty' ? 0 : PRICE_DECIMALS}
        text={row[field]}
        onText={(text) => onChange(index, { [field]: text })}
      />
    </td>
  );
  return (
    <tr
      data-first={isFirst || undefined}
      data-tone={isHalfFilledRow(row) && !onlyName ? 'warning' : undefined}
    >
      {name('colorName', props.color, `${props.listId}color`)}
      {name('sizeName', props.size, `${props.listId}size`)}
      {figure('retailPrice', '零售价', '零售价')}
      {showsCosts && figure('costPrice', '进价', '进价')}
      {hasOpeningStock && figure('initialQty', '期初', '期初库存')}
      <td>
        {canRemove && (
          <Button variant="ghost" size="xs" disabled={disabled} onClick={() => onRemove(index)}>
            移除
          </Button>
        )}
      </td>
    </tr>
  );
});
