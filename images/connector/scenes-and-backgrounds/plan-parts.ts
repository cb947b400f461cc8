/*
 * Plans the pictures that a model paints for an image which is itself put together locally. Each
 * wanted part is first described as if it were an image, so that prompts and slots are made for it
 * in the same way as for whole images. The result is spread over the slot of its image: scenes as
 * a list, a background as a single slot.
 */
import { type WantedPart, type WithParts, wantedParts } from '../../../contract/images/painted-parts.ts';
import type { ImageSlot } from '../../../contract/images/planned-image.ts';
import { SQUARE } from '../../../contract/images/sizes.ts';
import { isPart } from '../image-state.ts';
import { newSlot } from '../new-image-record.ts';
import type { ConnectorSlot } from '../plan-fields.ts';
import type { promptsFor } from '../prompts.ts';

/** For whoever checks the picture, and for the next try. */
const CONTRACT = {
  allowed_changes: ['背景光线', '环境和日常物品', '构图和留白'],
  forbidden_changes: ['画出商品、同类商品或包装', '文字、字母和数字', 'Logo', '水印', '人脸'],
};

/** What a model paints for an image that is drawn here. `profile` is the channel that does it. */
export function partsFor(
  image: ImageSlot,
  promptOf: ReturnType<typeof promptsFor>,
  profile: { id: string; model: string },
): WithParts<ConnectorSlot> {
  const parts = wantedParts(image).map(wanted => {
    // The prompt depends on the scene, the facts and the contract of the part, so these have to be
    // there first.
    const part = asImage(wanted, image);
    const { references, prompt_bundle } = promptOf(part);
    const { width, height } = part;
    return newSlot(part, {
      order: 1,
      method: 'provider_full_generation',
      prompt_bundle,
      content: { references, prompt: prompt_bundle.prompt, width, height, ...profile },
    });
  });
  // No field at all, rather than an empty list, for an image without painted parts.
  if (parts.length === 0) return {};
  return image.kind === 'detail' ? { detail_visual: parts[0] } : { scene_cards: parts };
}

/**
 * Describes a part with the fields of a whole image. `copy` and `sku_ids` stay empty, and the main
 * photo, if there is one, is the only reference.
 */
function asImage({ id, name, card_id }: WantedPart, image: ImageSlot): Parameters<typeof newSlot>[0] {
  const { id: parent_slot_id, kind, recipe = {}, width, height, fact_ids } = image;
  const { cards = [], visual, text, primary_asset_id } = recipe;
  const reference_ids = primary_asset_id ? [primary_asset_id] : [];
  const part = { id, kind, order: 1, label: name, copy: '', sku_ids: [], reference_ids };
  const shared = { ...part, change_contract: CONTRACT };
  const card = cards.find(known => known.card_id === card_id);
  // Without a card the part is a background: it takes the size and all facts of its image, and its
  // scene comes from the body text.
  if (!card) {
    const detail_background = { parent_slot_id, visual };
    return { ...shared, width, height, scene: text?.body ?? '', fact_ids, detail_background };
  }
  // A scene rests on its card alone. For a card with the label “一拉就开”, that label becomes the
  // scene, the card's fact is the only one, and the size is the square one instead of the image's.
  const { label: scene, fact_source } = card;
  const scene_card = { parent_slot_id, recipe: card };
  return { ...shared, ...SQUARE, scene, fact_ids: [fact_source.fact_id], scene_card };
}

/** A part in the seller's words, such as “大容量”的场景. Empty for a whole image. */
export function partName(slot: ConnectorSlot): string {
  return isPart(slot) ? (slot.label ?? '') : '';
}
