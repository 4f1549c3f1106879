import { EarlyKeysNotice } from '../state/index.ts';
import type { Answers, Scene, Scenes } from '../testing/scene.ts';
import { DocumentCenter, type DocumentCenterProps } from './document-center.tsx';
import { ANSWERS, HIDDEN_COSTS, pageOf, THOUSANDS } from './testing/documents.ts';

const center = (answers: Answers = {}, props: Partial<DocumentCenterProps> = {}): Scene => ({
  render: () => (
    <>
      <DocumentCenter
        permissions={['*']}
        retail={false}
        pointsVisible
        onCopy={() => () => undefined}
        onReturn={() => undefined}
        {...props}
      />
      <EarlyKeysNotice />
    </>
  ),
  answers: { ...ANSWERS, ...answers },
});

export const scenes: Scenes = {
  一天的单据: center(),
  五千张单据: center({ listDocumentTimeline: async (options) => pageOf(THOUSANDS, options) }),
  没有单据: center({}, { initialCategory: 'sales' }),
  读取很慢: center({ listDocumentTimeline: () => new Promise(() => undefined) }),
  看不到进价: center(HIDDEN_COSTS, { permissions: ['goods.purchase.view', 'goods.purchase.create'] }),
  只收尾款: center({}, { permissions: ['sales.view', 'sales.final_payment', 'settings.print.view'] }),
  无权查看: center(
    { listDocumentTimeline: async () => ({ rows: [], hasMore: false, nextOffset: 0 }) },
    { permissions: ['sales.create'] },
  ),
  读取失败: center({ listDocumentTimeline: () => Promise.reject(new Error('数据库忙')) }),
};
