import { useState } from 'react';
import type { Scenes } from '../../testing/scene.ts';
import {
  DayInput,
  Days,
  Field,
  Gauge,
  NumberInput,
  Place,
  Settle,
  Stepper,
  Total,
  Workspace,
} from '../index.ts';
import { submitting } from './submit.ts';

function Numbers({ allowNegative }: { readonly allowNegative?: boolean }) {
  const [value, setValue] = useState(12.5);
  return (
    <div>
      <Field label="数量">
        <NumberInput value={value} onChange={setValue} decimals={4} allowNegative={allowNegative} />
      </Field>
      <Stepper name="藏青M" value={value} onChange={setValue} allowNegative={allowNegative} />
      <output aria-label="值">{value}</output>
      <button type="button" onClick={() => setValue(7)}>
        改为 7
      </button>
    </div>
  );
}

function Period() {
  const [days, setDays] = useState<readonly [string, string]>(['2026-12-01', '']);
  const [asked, setAsked] = useState('');
  return (
    <form noValidate onSubmit={submitting(() => setAsked(days.join(' 至 ')))}>
      <Days start={days[0]} end={days[1]} onChange={(start, end) => setDays([start, end])} />
      <button type="submit">查询</button>
      <output aria-label="查询的期间">{asked}</output>
    </form>
  );
}

function Pieces() {
  const [pieces, setPieces] = useState(1);
  const [day, setDay] = useState('');
  const [booked, setBooked] = useState('');
  const book = () => setBooked(`${pieces} 件，${day || '今天'}`);
  return (
    <Workspace>
      <Place label="本单" surface="workspace">
        <NumberInput aria-label="件数" decimals={0} value={pieces} onChange={setPieces} />
        <output aria-label="已记账">{booked}</output>
      </Place>
      <Settle label="结算" total={<Total action="记账" keys="Ctrl Enter" onClick={book} />}>
        <Gauge label="日期">
          <DayInput value={day} onChange={setDay} />
        </Gauge>
      </Settle>
    </Workspace>
  );
}

export const scenes: Scenes = {
  记账: { render: () => <Pieces /> },
  数量: { render: () => <Numbers /> },
  盘点数量: { render: () => <Numbers allowNegative /> },
  期间: { render: () => <Period /> },
};
