import type { StoreStyleProfile, StoreStyleVisual } from '../../../../contract/images/store-styles.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { keepRow } from '../unsaved.ts';
import type { StoreStyle } from './styles.ts';

export const BIND_PLACE = 'style_profiles';

/** What is noted with each revision. The seller confirms it by saving. */
const EVIDENCE = '用户在店铺视觉风格配置中保存并确认';

/** Saves one style for these stores, one after the other. Returns the revisions that are saved now. */
export async function saveStyle(
  product: OpenProduct,
  visual: StoreStyleVisual,
  styles: StoreStyle[],
  nameOf: (store: string) => string,
): Promise<StoreStyleProfile[]> {
  const saved: StoreStyleProfile[] = [];
  for (const { store, saved: latest } of styles) {
    const profile = await product.act(
      'sop.preparation_style_profile_save',
      { store_id: store, base_revision: latest?.revision ?? 0, visual, evidence: EVIDENCE },
      { place: 'store_styles' },
    );
    if (!profile) {
      tellWhichFailed(product, nameOf(store), saved.length, styles.length);
      return saved;
    }
    saved.push(profile);
    keepRow(product, 'store_styles', store);
  }
  return saved;
}

function tellWhichFailed(product: OpenProduct, name: string, done: number, all: number): void {
  const failure = product.state().outcomes.store_styles;
  if (!failure || all === 1) return;
  const sum = done > 0 ? `已保存 ${done} 家店铺。` : '';
  product.tell('store_styles', { ...failure, text: `${sum}${name}没有保存：${failure.text}` });
}

/** Lets the plan's images follow the styles as they are saved now. Without any, they follow none. */
export function bindStyles(product: OpenProduct, styles: StoreStyle[]) {
  const style_profiles = styles.flatMap(({ saved }) => {
    if (!saved) return [];
    const { store_id, profile_id, revision, digest } = saved;
    return { store_id, profile_id, revision, digest };
  });
  return product.act('sop.preparation_plan_copy_set', { style_profiles }, { place: BIND_PLACE });
}
