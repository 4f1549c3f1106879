import { useRef, useState } from 'react';
import { Button, DayInput, Dialog, Field, Fields, submitting } from '../../controls/index.ts';

export interface DocumentOptions {
  readonly remark: string;
  /** A day key; empty for today. */
  readonly businessDay: string;
}

export interface DocumentOptionsPanelProps {
  readonly options: DocumentOptions;
  readonly onSave: (options: DocumentOptions) => void;
  readonly onCancel: () => void;
}

/** The information of a bill that needs more room than the foot has. */
export function DocumentOptionsPanel({ options, onSave, onCancel }: DocumentOptionsPanelProps) {
  const [remark, setRemark] = useState(options.remark);
  const [businessDay, setBusinessDay] = useState(options.businessDay);
  const form = useRef<HTMLFormElement>(null);
  const submit = () => form.current?.requestSubmit();
  return (
    <Dialog
      title="编辑单据信息"
      onClose={onCancel}
      onSubmit={submit}
      actions={
        <>
          <Button onClick={onCancel}>取消</Button>
          <Button variant="primary" onClick={submit}>
            保存
          </Button>
        </>
      }
    >
      <form ref={form} noValidate onSubmit={submitting(() => onSave({ remark, businessDay }))}>
        <Fields>
          <Field label="备注" wide>
            <textarea
              data-autofocus
              rows={3}
              maxLength={500}
              value={remark}
              onChange={(event) => setRemark(event.target.value)}
            />
          </Field>
          <Field label="日期" size="m">
            <DayInput placeholder="今天" value={businessDay} onChange={setBusinessDay} />
          </Field>
        </Fields>
      </form>
    </Dialog>
  );
}
