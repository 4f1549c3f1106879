import { useState } from 'react';
import type { Scenes } from '../../testing/scene.ts';
import {
  Button,
  Check,
  Field,
  Fields,
  FormPart,
  Index,
  PanelBody,
  PanelHeader,
  Pill,
  Place,
  Toolbar,
  Workspace,
} from '../index.ts';

const SECTIONS = ['账号与门店', '业务设置', '单位、规格与小票'] as const;

function ReceiptSettings() {
  const [section, setSection] = useState<(typeof SECTIONS)[number]>('单位、规格与小票');
  const [footer, setFooter] = useState('四季青服装市场一楼 1086 号\n七天内凭单可换，特价款不退不换');
  const [ticked, setTicked] = useState(['商品条码', '累计欠款']);
  return (
    <Workspace aside="index">
      <Place label="设置">
        <Index names={SECTIONS} current={section} onChange={setSection} />
      </Place>
      <Place label="单位、规格与小票" surface="workspace">
        <PanelHeader title="单位、规格与小票" />
        <PanelBody>
          <FormPart
            title="小票"
            onSubmit={() => undefined}
            action={
              <Button type="submit" size="sm">
                保存小票设置
              </Button>
            }
          >
            <Field label="底部信息" hint={`${footer.length} / 500`}>
              <textarea rows={4} value={footer} onChange={(event) => setFooter(event.target.value)} />
            </Field>
            <Toolbar wrap>
              {['商品条码', '累计欠款', '补货标记', '客户电话'].map((name) => (
                <Check
                  key={name}
                  checked={ticked.includes(name)}
                  onChange={(isTicked) =>
                    setTicked(isTicked ? [...ticked, name] : ticked.filter((other) => other !== name))
                  }
                >
                  {name}
                </Check>
              ))}
            </Toolbar>
          </FormPart>
          <FormPart
            title="规格名称"
            notes={<Pill tone="pending">有修改未保存</Pill>}
            onSubmit={() => undefined}
            action={
              <Button type="submit" variant="primary" size="sm">
                保存规格名称
              </Button>
            }
          >
            <Fields>
              <Field label="第一种" size="m">
                <input defaultValue="颜色" />
              </Field>
              <Field label="第二种" size="m" error="两个规格名称不能相同">
                <input defaultValue="颜色" />
              </Field>
            </Fields>
          </FormPart>
        </PanelBody>
      </Place>
    </Workspace>
  );
}

export const scenes: Scenes = { 设置小票: { render: () => <ReceiptSettings /> } };
