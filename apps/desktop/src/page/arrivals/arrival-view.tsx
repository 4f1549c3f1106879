import { formatMoment } from '@marwinto/shared/calendar';
import {
  Button,
  confirmDelete,
  EmptyState,
  Figures,
  FormPart,
  Messages,
  PanelBody,
  PanelHeader,
  Place,
} from '../controls/index.ts';
import { DeskMessages, useDelayed, useStore } from '../state/index.ts';
import styles from './arrivals.module.css';
import type { Arrivals } from './arrivals.ts';

export interface ArrivalViewProps {
  readonly arrivals: Arrivals;
  readonly canPublish: boolean;
}

/** Shows one post with its pictures, and where to get the goods. */
export function ArrivalView({ arrivals, canPublish }: ArrivalViewProps) {
  const { tab, opened, post } = useStore(arrivals.store);
  const { isBusy, error } = useStore(arrivals.desk.store);
  const isSlow = useDelayed(opened !== undefined && !post && !error);
  const messages = (
    <Messages>
      <DeskMessages desk={arrivals.desk} />
    </Messages>
  );
  if (!post) {
    return (
      <Place label="新款详情" surface="workspace">
        <PanelHeader title="新款" />
        {!opened && <EmptyState title="选择一款查看图片和店铺" size="l" ridges />}
        {isSlow && <EmptyState title="正在读取新款…" size="l" />}
        {opened && !isSlow && <PanelBody />}
        {messages}
      </Place>
    );
  }

  const { id, title, description, shopName, shopAddress, marketplace, category, contact, viewCount } = post;
  const facts = [
    { label: '店铺', value: shopName },
    { label: '市场', value: marketplace },
    { label: '地址', value: shopAddress },
    { label: '电话', value: contact.mobile ?? contact.phone },
    { label: '分类', value: category },
    { label: '浏览', value: `${viewCount} 次` },
  ];
  return (
    <Place label={title} surface="workspace">
      <PanelHeader
        title={title}
        actions={
          tab === 'mine' &&
          canPublish && (
            <>
              <Button
                variant="danger"
                size="sm"
                disabled={isBusy}
                confirmation={confirmDelete(`新款「${title}」`, '删除后同行不再看到这款。')}
                onClick={() => void arrivals.delete(id)}
              >
                删除
              </Button>
              <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => arrivals.write(post)}>
                编辑
              </Button>
            </>
          )
        }
        note={formatMoment(post.publishedAt)}
      />
      <PanelBody>
        <div className={styles.pictures}>
          {post.mediaAssets.map((asset, index) => (
            <img key={asset.id} src={asset.originalUrl} alt={`${title} ${index + 1}`} />
          ))}
        </div>
        {description && (
          <FormPart title="介绍">
            <p className={styles.description}>{description}</p>
          </FormPart>
        )}
        <FormPart title="店铺">
          <Figures items={facts.filter(({ value }) => value)} />
        </FormPart>
      </PanelBody>
      {messages}
    </Place>
  );
}
