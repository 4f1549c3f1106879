import { useState } from 'react';
import type { Scenes } from '../../testing/scene.ts';
import { Days, Field, NumberInput, Stepper } from '../index.ts';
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

export const scenes: Scenes = {
  数量: { render: () => <Numbers /> },
  盘点数量: { render: () => <Numbers allowNegative /> },
  期间: { render: () => <Period /> },
};
