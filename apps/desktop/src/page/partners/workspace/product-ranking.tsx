import type { AdminPartnerItem, PartnerProductRankingItem, RankingSort } from '@marwinto/shared/bridge';
import { type ReactNode, useState } from 'react';
import {
  Button,
  Choice,
  Days,
  EmptyState,
  FormPart,
  PanelBody,
  quantityText,
  SearchField,
  Sheet,
  Sum,
  Toolbar,
} from '../../controls/index.ts';
import { useDelayed, useStore } from '../../state/index.ts';
import type { PartnerArchive } from './partner-archive.ts';
import { ProductBills } from './product-bills.tsx';

const SORTS: readonly { readonly value: RankingSort; readonly label: string }[] = [
  { value: 'amount', label: '按金额' },
  { value: 'quantity', label: '按件数' },
];

export interface ProductRankingProps {
  readonly archive: PartnerArchive;
  readonly partner: AdminPartnerItem;
}

/** The products that a customer buys most, or a supplier delivers most. */
export function ProductRanking({ archive, partner }: ProductRankingProps) {
  const { ranking, partnerType } = archive;
  const { filter, isReading, error } = useStore(ranking.store);
  const isSlow = useDelayed(isReading);
  const view = isSlow ? undefined : ranking.viewOf({ partnerType, partnerId: partner.id });
  const read = () => void archive.readRanking(partner);
  return (
    <PanelBody>
      <FormPart onSubmit={read}>
        <Toolbar ends>
          <Days
            start={filter.startDay}
            end={filter.endDay}
            onChange={(startDay, endDay) => ranking.change({ startDay, endDay })}
          />
          <Choice
            look="filter"
            label="排序"
            options={SORTS}
            // Without the right to see purchase prices, the application sorts by quantity.
            value={view?.sortBy ?? filter.sortBy}
            onChange={(sortBy) => {
              ranking.change({ sortBy });
              read();
            }}
          />
        </Toolbar>
        <Toolbar>
          <SearchField
            label="款号"
            placeholder="款号"
            maxLength={100}
            value={filter.keyword}
            onChange={(keyword) => ranking.change({ keyword })}
          />
          <Button type="submit">查询</Button>
        </Toolbar>
        {view && view.items.length > 0 && (
          <Sheet label="拿货排行">
            <thead>
              <tr>
                <th>款号</th>
                <th data-kind="text">分类</th>
                <th>单数</th>
                <th>件数</th>
                <th>金额</th>
              </tr>
            </thead>
            <tbody>
              {view.items.map((item, index) => (
                <RankedProduct key={item.productBusinessId} item={item} place={index + 1}>
                  <ProductBills ranking={view} product={item} />
                </RankedProduct>
              ))}
            </tbody>
          </Sheet>
        )}
        {view && view.totalCount > view.items.length && <p>{`共 ${view.totalCount} 款，其余请按款号查询`}</p>}
        {view?.items.length === 0 && (
          <EmptyState title={`这段时间没有${filter.keyword.trim() && '符合条件的'}拿货记录`} />
        )}
        {!view && isSlow && <EmptyState title="正在统计…" />}
        {!view && error && <EmptyState title={error} action={{ label: '重试', onClick: read }} />}
      </FormPart>
    </PanelBody>
  );
}

interface RankedProductProps {
  readonly item: PartnerProductRankingItem;
  readonly place: number;
  /** The bills behind the product's figures. */
  readonly children: ReactNode;
}

function RankedProduct({ item, place, children }: RankedProductProps) {
  const [isOpen, setIsOpen] = useState(false);
  const { productCode, categoryName, documentCount, amount } = item;
  return (
    <>
      <tr>
        <th scope="row">
          <small>{place}</small>
          <button type="button" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
            {productCode}
          </button>
        </th>
        <td data-kind="text">{categoryName}</td>
        <td>{documentCount}</td>
        <td>{quantityText(item.quantityText)}</td>
        <td>
          <Sum amount={amount} />
        </td>
      </tr>
      {isOpen && children}
    </>
  );
}
