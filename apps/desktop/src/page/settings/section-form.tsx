import type { BusinessSettings } from '@marwinto/shared/bridge';
import type { ReactNode } from 'react';
import { Button, FormPart, Notice, Pill } from '../controls/index.ts';
import { useStore } from '../state/index.ts';
import type { Settings } from './settings.ts';
import type { ServerSection } from './settings-forms.ts';
import type { SettingsValues } from './settings-values.ts';

/** Said of a form that may show its defaults in place of what is saved. */
export function offlineNote(business: BusinessSettings | undefined): string | undefined {
  return business?.online === false ? '联网后才能查看和修改' : undefined;
}

/** What the fields of a section need. */
export interface SectionFields<Section extends ServerSection> {
  readonly values: SettingsValues[Section];
  readonly problems: Readonly<Record<string, string>>;
  readonly change: (change: Partial<SettingsValues[Section]>) => void;
  /** For boxes, choices and buttons. A text goes on being typed while something is read. */
  readonly disabled: boolean;
}

export interface SectionFormProps<Section extends ServerSection> {
  readonly settings: Settings;
  readonly section: Section;
  readonly title: string;
  readonly note?: string | undefined;
  /** On the button that saves. */
  readonly action: string;
  readonly isLocked?: boolean;
  /** What has to be done before it can be saved. */
  readonly waitsFor?: string | undefined;
  readonly onSubmit?: (() => void) | undefined;
  readonly children: (fields: SectionFields<Section>) => ReactNode;
}

/** A part of the settings that is saved on its own. */
export function SectionForm<Section extends ServerSection>(props: SectionFormProps<Section>) {
  const { settings, section, title, note, action, isLocked = false, waitsFor, children } = props;
  const { onSubmit = () => void settings.save(section) } = props;
  const { drafts, refusal } = useStore(settings.store);
  const { isBusy } = useStore(settings.desk.store);
  const isChanged = drafts[section] !== undefined;
  const { problems = {}, message = '' } = refusal?.section === section ? refusal : {};
  const disabled = isLocked || isBusy;
  const canSave = !disabled && !waitsFor;
  return (
    <FormPart
      title={title}
      notes={
        <>
          {note && <p>{note}</p>}
          {isChanged && <Pill tone="pending">有修改未保存</Pill>}
        </>
      }
      onSubmit={() => canSave && onSubmit()}
      action={
        <Button
          type="submit"
          size="sm"
          variant={isChanged ? 'primary' : 'secondary'}
          disabled={!canSave}
          title={waitsFor}
        >
          {action}
        </Button>
      }
    >
      {children({
        values: settings.values[section],
        problems,
        change: (change) => settings.change(section, change),
        disabled,
      })}
      <Notice tone="error">{message}</Notice>
    </FormPart>
  );
}
