import { realpath } from 'node:fs/promises';
import { basename } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { ImageAsset } from '../../contract/images/making.ts';
import type { T1Card, T1Recipe } from '../../contract/images/marketing-image.ts';
import type { ImageSlot, PlanningSource } from '../../contract/images/planned-image.ts';
import type { SlotReview } from '../../contract/images/reviews.ts';
import { SQUARE } from '../../contract/images/sizes.ts';
import { currentDigest } from '../../platform/digest.ts';
import { insideFolder } from '../../platform/files.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import { type T1Context, validateT1 } from './sop-marketing-template.ts';

/** A scene that a model has made for a card, and what its review has said. */
export interface SceneRecord {
  card_id: string;
  /** The path is relative to the output directory. */
  asset?: Pick<ImageAsset, 'path' | 'sha256'>;
  review?: Pick<SlotReview, 'passed' | 'anchor_verified' | 'asset_sha256'>;
}

/** The picture of a scene, as a photo of the product. */
interface SceneSource extends PlanningSource {
  derived_from_card_id: string;
}

const AI_SCENE: T1Card['generation'] = { method: 'ai_scene', version: 1 };

/** The picture of a scene is named after its card. */
const CARD_ID = /^[\w-]{1,100}$/;

/** The cards that get a scene from an image model in place of their photo. */
export function sceneCards(recipe: T1Recipe): T1Card[] {
  if (!Array.isArray(recipe?.cards)) throw review('invalid_recipe');
  return recipe.cards.filter(getsScene);
}

function getsScene({ card_id, generation }: T1Card): boolean {
  if (generation === undefined) return false;
  if (!isDeepStrictEqual(generation, AI_SCENE)) throw review('invalid_generation', { card_id });
  return true;
}

/** Whether the product supports an image with all its cards, those with a scene among them. */
export function validateSceneCards(slot: ImageSlot, context: T1Context): true {
  validateT1(slot, context);
  const unnamed = sceneCards(slot.recipe as T1Recipe).find(({ card_id }) => !CARD_ID.test(card_id));
  if (unnamed) throw review('invalid_card_id', { card_id: unnamed.card_id });
  return true;
}

/** The recipe with the finished scenes in place of their cards' photos, and the photos with these scenes. */
export async function resolveSceneRecipe(
  recipe: T1Recipe,
  records: SceneRecord[],
  sources: PlanningSource[],
  output_directory: string,
): Promise<{ recipe: T1Recipe; sources: PlanningSource[] }> {
  const selected = sceneCards(recipe).map(({ card_id }) => card_id);
  const received = records.map(({ card_id }) => card_id);
  if (new Set(received).size !== selected.length || received.length !== selected.length)
    throw review('scene_records_incomplete', { selected, received });
  const other = received.find(card_id => !selected.includes(card_id));
  if (other !== undefined) throw review('card_not_selected', { card_id: other });
  if (records.length === 0) return { recipe, sources };

  const folder = await realpath(output_directory).catch(() => {
    throw review('invalid_output_directory');
  });
  const scenes = await Promise.all(records.map(record => sceneSource(record, folder)));
  const cards = recipe.cards.map(card => {
    const scene = scenes.find(({ derived_from_card_id }) => derived_from_card_id === card.card_id);
    return scene ? { ...card, asset_id: scene.asset_id, asset_sha: scene.sha256 } : card;
  });
  return { recipe: { ...recipe, cards }, sources: [...sources, ...scenes] };
}

/** Only a picture that has passed its review, and is still the same, gets into the image. */
async function sceneSource({ card_id, asset, review: verdict }: SceneRecord, folder: string) {
  const hasPassed = verdict?.passed && verdict.anchor_verified && verdict.asset_sha256 === asset?.sha256;
  if (!CARD_ID.test(card_id) || !asset || !hasPassed) throw review('scene_not_reviewed', { card_id });
  const path = pathOf(asset.path, folder);
  if (!path) throw review('scene_asset_path_invalid', { card_id });
  const actual = await currentDigest(path);
  if (actual === undefined) throw review('scene_asset_missing', { card_id });
  if (actual !== asset.sha256)
    throw review('scene_asset_changed', { card_id, expected: asset.sha256, actual });
  const id = `scene-card-${card_id}`;
  const scene: SceneSource = {
    id,
    asset_id: id,
    path,
    name: basename(path),
    sha256: actual,
    dimensions: SQUARE,
    role: 'style_reference',
    confirmed: true,
    derived_from_card_id: card_id,
  };
  return scene;
}

/** Undefined when the path leaves the folder, also by a link. */
function pathOf(path: string, folder: string): string | undefined {
  try {
    return insideFolder(folder, path);
  } catch {
    return undefined;
  }
}

function review(reason: string, details?: Record<string, unknown>): NeedsReviewError {
  return new NeedsReviewError('营销主图的AI场景设置无效，请重新选择要用AI场景的卡片', reason, details);
}
