import type { MasterDataEntry } from '@marwinto/shared/bridge';
import { Place, Workspace } from '../controls/index.ts';
import { EarlyKeysNotice } from '../state/index.ts';
import type { Scene, Scenes } from '../testing/scene.ts';
import { MasterDataManager, type MasterDataManagerProps } from './master-data-manager.tsx';

const COLOURS = '不分色 均色 军绿 卡其 咖色 墨绿 天蓝 奔驰灰 奶咖 奶白 姜黄 宝蓝 杏色 枣红 橄榄绿 浅卡 浅灰';

const entriesOf = (type: MasterDataEntry['type'], names: string): readonly MasterDataEntry[] =>
  names.split(' ').map((name, sortOrder) => ({
    id: name,
    type,
    name,
    sortOrder,
    isSystemSeed: name === '不分色' || name === '均色',
  }));

const manager = (
  props: Omit<MasterDataManagerProps, 'permissions'>,
  items: readonly MasterDataEntry[],
  permissions: readonly string[] = ['*'],
): Scene => ({
  render: () => (
    <Workspace aside="index">
      <Place label="设置" />
      <MasterDataManager {...props} permissions={permissions} />
      <EarlyKeysNotice />
    </Workspace>
  ),
  answers: {
    listMasterData: async () => ({ items }),
    createMasterData: async () => ({ id: '新' }),
    updateMasterData: async () => ({ ok: true }),
    deleteMasterData: async () => ({ ok: true }),
  },
});

export const scenes: Scenes = {
  基础资料: manager({ title: '基础资料', types: ['color', 'size', 'category'] }, entriesOf('color', COLOURS)),
  只卖货: manager({ title: '基础资料', types: ['category', 'color'] }, entriesOf('category', 'T恤 裤装'), [
    'sales.create',
  ]),
  客户标签: manager({ title: '客户标签', types: ['customer_tag'] }, entriesOf('customer_tag', '老客户 月结')),
  还没有标签: manager({ title: '客户标签', types: ['customer_tag'] }, []),
};
