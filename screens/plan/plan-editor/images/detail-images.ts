import {
  DETAIL_TITLES,
  DETAIL_TYPES,
  type DetailDecision,
  type DetailType,
  type ImageSlot,
  type SlotRecipe,
} from '../../../../contract/images/planned-image.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';

/** What is behind the product in a scene: drawn on this computer, or by a model. */
export type SceneMode = NonNullable<SlotRecipe['visual']>['mode'];

/** The detail images that the seller wants. */
export interface DetailWish {
  types: DetailType[];
  scene: SceneMode;
}

/** A kind of detail image as the seller chooses it. */
export interface DetailKind {
  type: DetailType;
  title: string;
  /** What stands on it, or where that comes from. */
  text: string;
  /** Why it can't be made. */
  missing?: string;
}

/** What the texts of each kind are taken from. */
const SOURCES: Record<DetailType, string> = {
  D1: '商品名称',
  D2: '已采用的卖点',
  D3: '用途',
  D4: '一条商品细节和它的照片',
  D5: '每个SKU的规格、数量和单位',
  D6: '使用步骤',
  D7: '材质',
  D8: '包装清单和售后',
};

export function savedWish({ detail_plan: plan }: ProductPlan): DetailWish {
  const { requested_types = [], items = [] } = plan ?? {};
  // A plan that nobody has chosen from has what the product has data for.
  const types = requested_types.length > 0 ? requested_types : items.flatMap(item => typeOf(item) ?? []);
  const scene = items.find(item => typeOf(item) === 'D3')?.recipe?.visual?.mode ?? 'local';
  return { types: inOrder(types), scene };
}

export function detailKinds({ detail_plan: plan }: ProductPlan): DetailKind[] {
  const { items = [], decisions = [] } = plan ?? {};
  return DETAIL_TYPES.map(type => {
    const planned = items.find(item => typeOf(item) === type)?.recipe?.text?.body;
    const decision = (decisions as Partial<DetailDecision>[]).find(known => known.type === type);
    return {
      type,
      title: DETAIL_TITLES[type],
      text: planned?.replaceAll('\n', ' · ') ?? `内容来自${SOURCES[type]}`,
      missing: planned ? undefined : decision?.message,
    };
  });
}

/** The detail images that were planned in another way. A choice here takes their place. */
export function otherDetails({ images = [] }: ProductPlan): number {
  return images.filter(image => image.kind === 'detail' && !typeOf(image)).length;
}

/** Facts have changed since the texts of detail images were taken from them. */
export function areDetailsOutdated({ images = [] }: ProductPlan): boolean {
  return images.some(({ kind, needs_refresh }) => kind === 'detail' && needs_refresh === true);
}

export function inOrder(types: DetailType[]): DetailType[] {
  return DETAIL_TYPES.filter(type => types.includes(type));
}

function typeOf({ detail_type, recipe }: ImageSlot): DetailType | undefined {
  return detail_type ?? recipe?.detail_type;
}
