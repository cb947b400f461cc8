import { isDeepStrictEqual } from 'node:util';
import type { ImageSlot } from '../../contract/image-suite.ts';
import type { T1Card, T1Recipe } from '../../contract/marketing-image.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import { type T1Context, validateT1 } from './sop-marketing-template.ts';

const AI_SCENE: T1Card['generation'] = { method: 'ai_scene', version: 1 };

/** The picture of a scene is named after its card. */
const CARD_ID = /^[\w-]{1,100}$/;

/** The cards that get a scene from an image model in place of their photo. */
export function sceneCards(recipe: T1Recipe): T1Card[] {
  if (!Array.isArray(recipe?.cards)) throw review('invalid_recipe');
  return recipe.cards.filter(({ card_id, generation }) => {
    if (generation === undefined) return false;
    if (!isDeepStrictEqual(generation, AI_SCENE)) throw review('invalid_generation', { card_id });
    return true;
  });
}

/** Whether the product supports an image with all its cards, those with a scene among them. */
export function validateSceneCards(slot: ImageSlot, context: T1Context): true {
  validateT1(slot, context);
  const unnamed = sceneCards(slot.recipe as T1Recipe).find(({ card_id }) => !CARD_ID.test(card_id));
  if (unnamed) throw review('invalid_card_id', { card_id: unnamed.card_id });
  return true;
}

function review(reason: string, details?: Record<string, unknown>): NeedsReviewError {
  return new NeedsReviewError('营销主图的AI场景设置无效，请重新选择要用AI场景的卡片', reason, details);
}
