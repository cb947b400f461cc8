import type { DraftForm } from '../../contract/drafts.ts';
import type { StoreStyleBinding, StoreStyleProfile, StoreStyleVisual } from '../../contract/store-styles.ts';

export interface StoreStyleRegistry {
  file: string;
  read(): StoreStyleProfile[];
  list(stores?: string | string[]): StoreStyleProfile[];
  save(profile: {
    store_id: unknown;
    base_revision: unknown;
    visual: unknown;
    evidence: unknown;
  }): StoreStyleProfile;
  resolve(stores: string | string[], bindings?: StoreStyleBinding[]): StoreStyleProfile[];
}

export function storeIds(_form: DraftForm): string[] {
  throw new Error('not built yet');
}
export function validateVisual(_visual: unknown): StoreStyleVisual {
  throw new Error('not built yet');
}
export function validateSnapshot(_profile: unknown): StoreStyleProfile {
  throw new Error('not built yet');
}
export function createRegistry(_place: { root: string }): StoreStyleRegistry {
  throw new Error('not built yet');
}
