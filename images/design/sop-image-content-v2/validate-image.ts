import { canonicalJson } from '../../../contract/canonical-json.ts';
import type {
  ImageSlot,
  PlanningSource,
  SlotRecipe,
  StyleReferences,
} from '../../../contract/images/planned-image.ts';
import { refuse } from '../../../platform/refusal.ts';
import { primaryPhoto } from '../sop-detail-template/photos.ts';
import { detailText } from '../sop-detail-template/texts.ts';
import { type ContentType, contentSlot, contentType, isDetailType, RECIPE_FIELDS } from './one-image.ts';
import { type EvidenceData, type EvidenceOption, evidenceOptions, isRegion } from './possible-texts.ts';
import { styleReferences } from './style-references.ts';
import { type Content, optionContent, textContent } from './template-images.ts';

export interface SlotContext extends EvidenceData {
  style_references?: StyleReferences | null;
}

/** What an image is compared by. Its id and its place may be others. */
const SLOT_FIELDS: (keyof ImageSlot)[] = [
  'kind',
  'image_type',
  'detail_type',
  'purpose',
  'width',
  'height',
  'sku_ids',
  'copy',
  'scene',
  'fact_ids',
  'reference_ids',
];

const OTHER_DETAIL = '真实细节素材、区域或结构化事实绑定无效';
/** What is wrong with an image, by what has changed in its recipe. The other fields follow from these. */
const CHANGES: [fields: (keyof SlotRecipe)[], reason: string][] = [
  [['text'], '图片文字与当前资料不同'],
  [['detail_asset_id', 'detail_asset_sha256', 'detail_region', 'structured'], OTHER_DETAIL],
];

/** An image can be trusted as long as the product's current data would give the same one. */
export function validateSlot(slot: ImageSlot, context: SlotContext): true {
  const { recipe } = slot;
  const type = recipe && contentType(recipe);
  if (!recipe?.text || !type) throw refuse('图片规划需要更新：认不出这张图的主题，请重新规划图片');
  if (!Array.isArray(recipe.evidence)) throw refuse(outdated('图片事实证据结构无效', recipe));
  if (recipe.detail_region && !isRegion(recipe.detail_region))
    throw refuse(outdated('真实细节区域无效', recipe));
  const { sources = [] } = context;
  const styles = styleReferences(context.style_references, sources);
  const expected = contentSlot({
    ...currentContent(type, recipe, context),
    number: slot.order,
    primary_asset_id: slotPrimary(slot, sources).asset_id,
    style_ref_ids: styles[isDetailType(type) ? 'detail' : 'hero'].asset_ids,
  });
  if (looksOf(slot) === looksOf(expected)) return true;
  const isChanged = (field: keyof SlotRecipe) =>
    canonicalJson([recipe[field]]) !== canonicalJson([expected.recipe?.[field]]);
  const [, reason = '新图片配方身份、引用或文案与冻结槽位不一致'] =
    CHANGES.find(([fields]) => fields.some(isChanged)) ?? [];
  throw refuse(outdated(reason, recipe));
}

/** The image workbench leads to the plan by the words "图片规划需要更新". */
function outdated(reason: string, { text }: SlotRecipe): string {
  return `${reason}：“${text?.body}”。图片规划需要更新，请重新规划图片`;
}

function currentContent(type: ContentType, recipe: SlotRecipe, context: EvidenceData): Content {
  if (type === 'D1' || type === 'D5' || type === 'D6' || type === 'D8')
    return textContent(type, detailText(type, context), context);
  const option = currentOption(type, recipe, context);
  const content = optionContent(type, option);
  return isDetailType(type) ? content : { ...content, title: detailText('D1', context).body };
}

/** The text with what supports it now. A selling point may have got another id when the fact still says the same. */
function currentOption(type: ContentType, recipe: SlotRecipe, context: EvidenceData): EvidenceOption {
  const body = recipe.text?.body ?? '';
  const [evidence] = recipe.evidence ?? [];
  const photos = (context.sources ?? []).filter(({ asset_id }) => asset_id === recipe.detail_asset_id);
  const kind = type === 'selling_point' ? 'D2' : type;
  const option = evidenceOptions(kind, { ...context, sources: photos }, body).find(
    ({ fact_id, text, authored, binding_id }) =>
      text === body && fact_id === evidence?.fact_id && (!authored || binding_id === evidence.binding_id),
  );
  if (!option) throw refuse(`${unsupported(type, photos.length > 0)}：“${body}”，请换一条`);
  return { ...option, binding_id: evidence?.binding_id };
}

function unsupported(type: ContentType, hasPhoto: boolean): string {
  switch (type) {
    case 'scene':
    case 'D3':
      return '使用场景缺少确认事实';
    case 'D7':
      return '材质结构缺少确认事实';
    case 'product_detail':
    case 'D4':
      return hasPhoto ? OTHER_DETAIL : '产品细节图缺少真实细节来源';
    case 'D2':
      return '详情卖点未引用已采用卖点';
    default:
      return '营销主图未引用已采用卖点';
  }
}

/** The seller may have chosen another photo of the product for an image. It counts as long as it is the same photo. */
function slotPrimary(
  { material_binding_version, source_refs = [], recipe }: ImageSlot,
  sources: PlanningSource[],
): PlanningSource {
  const chosen =
    material_binding_version === 1 &&
    sources.find(
      ({ asset_id, role, sha256 }) =>
        asset_id === recipe?.primary_asset_id &&
        role.startsWith('product_') &&
        source_refs.some(({ kind, id, digest }) => kind === 'asset' && id === asset_id && digest === sha256),
    );
  return chosen || primaryPhoto(sources);
}

function looksOf(slot: ImageSlot): string {
  const { recipe = {} } = slot;
  const looks = RECIPE_FIELDS.map(field => [field, recipe[field]]);
  // The seller chooses how the background is made.
  const { mode, ...visual } = recipe.visual ?? {};
  if (mode === 'local' || mode === 'ai_background') looks.push(['visual', visual]);
  return canonicalJson([SLOT_FIELDS.map(field => slot[field]), Object.fromEntries(looks)]);
}
