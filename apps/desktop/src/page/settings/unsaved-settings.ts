import { type KeptDraft, type ResumableForm, Store, subscribeAll } from '../state/index.ts';
import type { Organisation } from './organisation/organisation.ts';
import { holdsChanges, type OrganisationState } from './organisation/organisation-state.ts';
import type { SettingsSection } from './sections.ts';
import type { Settings, SettingsState } from './settings.ts';
import type { SettingsDrafts } from './settings-values.ts';

interface OpenSection {
  /** The one in hand; undefined before one is chosen. */
  readonly section: SettingsSection | undefined;
}

interface UnsavedDraft extends KeptDraft, OpenSection {
  readonly drafts: SettingsDrafts;
  readonly seen?: SettingsState['seen'];
  readonly organisation: Omit<OrganisationState, 'record'>;
}

/** The unsaved changes in all sections of the settings, which are kept when the program ends. */
export class UnsavedSettings implements ResumableForm<UnsavedDraft> {
  readonly store: Store<OpenSection>;
  writeDown = (): Promise<void> => Promise.resolve();
  private readonly settings: Settings;
  private readonly organisation: Organisation;

  constructor(settings: Settings, organisation: Organisation, section: SettingsSection | undefined) {
    this.settings = settings;
    this.organisation = organisation;
    this.store = new Store<OpenSection>({ section });
  }

  get draft(): UnsavedDraft | null {
    const { drafts, seen } = this.settings.store.get();
    const { record: _, ...organisation } = this.organisation.store.get();
    if (Object.keys(drafts).length === 0 && !holdsChanges(this.organisation.store.get())) return null;
    return { lines: [], ...this.store.get(), drafts, seen, organisation };
  }

  subscribe(listener: () => void): () => void {
    return subscribeAll([this.store, this.settings.store, this.organisation.store], listener);
  }

  resume({ section, drafts, seen = {}, organisation }: UnsavedDraft): void {
    this.settings.store.set({ drafts, seen });
    this.organisation.store.set(organisation);
    this.store.set({ section });
    for (const desk of [this.settings.desk, this.settings.deviceDesk, this.organisation.desk]) {
      desk.setStatus('上次没有保存的设置还在，请核对后保存');
    }
  }
}
