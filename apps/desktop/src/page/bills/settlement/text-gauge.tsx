import { Gauge, type GaugeProps } from '../../controls/index.ts';

export interface TextGaugeProps extends Pick<GaugeProps, 'label' | 'span'> {
  readonly value: string;
  readonly onChange: (text: string) => void;
}

/** A line of words in the foot. */
export function TextGauge({ label, span, value, onChange }: TextGaugeProps) {
  return (
    <Gauge label={label} span={span}>
      <input
        data-kind="text"
        maxLength={500}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </Gauge>
  );
}
