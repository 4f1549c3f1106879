import type { ReactNode } from 'react';
import { Button, FormPart, Pill } from '../controls/index.ts';
import { UnreadNotice, useDelayed, useStore } from '../state/index.ts';
import type { Settings } from './settings.ts';
import { SETTINGS_FORMS, type ServerSection } from './settings-forms.ts';
import type { SettingsValues } from './settings-values.ts';

/** Why something is missing that only the server knows, or can't be changed. */
export function useSettingsNote({ store }: Settings): string | undefined {
  const { view } = useStore(store);
  const isLate = useDelayed(!view);
  if (isLate) return '还没有读到设置';
  return view?.business.online === false ? '联网后才能查看全部和保存' : undefined;
}

/** The values of a section, and how its fields change them. */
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
  /** The step that has to be done before the section can be saved. */
  readonly waitsFor?: string | undefined;
  readonly onSubmit?: (() => void) | undefined;
  readonly children: (fields: SectionFields<Section>) => ReactNode;
}

/** A part of the settings that is saved on its own. It shows once it is known: its defaults would read like the shop's own. */
export function SectionForm<Section extends ServerSection>(props: SectionFormProps<Section>) {
  const { settings, section, title, note, action, isLocked = false, waitsFor, children } = props;
  const { onSubmit = () => void settings.save(section) } = props;
  const { view, drafts, refusal, saving } = useStore(settings.store);
  const isChanged = drafts[section] !== undefined;
  const { problems = {}, message = '' } = refusal?.section === section ? refusal : {};
  const disabled = isLocked || saving === section;
  const canSave = !disabled && !waitsFor;
  if (!view || !SETTINGS_FORMS[section].isKnown(view.business)) return null;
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
      <UnreadNotice error={message} onRead={() => settings.store.set({ refusal: undefined })} />
    </FormPart>
  );
}
