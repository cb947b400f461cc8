import type { SourcingSettings } from '../../contract/sourcing/preview.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { type Followed, followedState } from '../kit/followed-state.ts';
import { READ_LIMIT, SAVE_LIMIT } from '../kit/time-limit.ts';

type Filters = SourcingSettings['filters'];

export interface SettingsChanges extends Partial<Omit<SourcingSettings, 'filters'>> {
  filters?: Partial<Filters>;
}

interface SettingsFormState {
  /** What the seller has changed and not saved yet. */
  changes: SettingsChanges;
  failure: string;
}

/** The settings are also changed in the window of the market and by single offers, so only what was changed here is saved. */
export interface SettingsForm extends Followed<SettingsFormState> {
  edit(change: SettingsChanges): void;
  /** Answers what is stored now; null when it has failed. */
  save(): Promise<SourcingSettings | null>;
}

export function createSettingsForm(): SettingsForm {
  const { state, subscribe, change } = followedState<SettingsFormState>({ changes: {}, failure: '' });

  async function save(): Promise<SourcingSettings | null> {
    const { changes } = state();
    change({ failure: '' });
    try {
      const stored = await invokeInBackground('sourcing1688.settings_get', {}, READ_LIMIT);
      const wanted = withChanges(stored, changes);
      const { minPrice, maxPrice } = wanted.filters;
      if (minPrice !== null && maxPrice !== null && minPrice > maxPrice)
        throw new Error('没有保存：最低售价不能高于最高售价');
      const saved = await invokeInBackground('sourcing1688.settings_save', wanted, SAVE_LIMIT);
      // What was changed meanwhile isn't saved yet.
      if (state().changes === changes) change({ changes: {} });
      return saved;
    } catch (failure) {
      change({ failure: userErrorText(failure) });
      return null;
    }
  }

  return {
    state,
    subscribe,
    edit: part => change({ changes: withChanges(state().changes, part), failure: '' }),
    save,
  };
}

export function withChanges<Settings extends SettingsChanges>(
  settings: Settings,
  changes: SettingsChanges,
): Settings {
  return { ...settings, ...changes, filters: { ...settings.filters, ...changes.filters } };
}
