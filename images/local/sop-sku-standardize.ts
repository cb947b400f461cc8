import { LONGEST_UNIT } from '../../contract/limits.ts';
import { isFilled } from '../../contract/payload.ts';
import { NeedsReviewError } from '../design/needs-review.ts';
import type { DrawnImage } from './drawn-image.ts';
import { drawStandard, type StandardInput } from './sku-and-standard-image.ts';

interface SkuInput extends StandardInput {
  /**
   * 1 shows the photo as it is, 2 only the product. 3 writes above it what it is and how many there are, and shows that many.
   * 4 writes what it is.
   */
  version?: number;
  presentation?: SkuPresentation;
}

/** What is known of a SKU and of its photo. Version 4 needs only the first. */
export interface SkuPresentation {
  specification: string;
  /** The pieces in a SKU. */
  quantity?: number;
  unit?: string;
  /** The pieces on the photo. */
  source_quantity?: number;
  source_unit?: string;
}

const MOST_COPIES = 4;

const REFUSALS = {
  unsupported_recipe_version: 'SKU图的制作方式不受支持，请重新规划图片',
  invalid_presentation_specification: 'SKU缺少规格文字，请先填写',
  invalid_presentation_quantity: 'SKU数量必须为正整数',
  invalid_presentation_unit: 'SKU数量单位必须非空且一致',
  presentation_unit_too_long: `SKU数量单位过长，最多 ${LONGEST_UNIT} 个字`,
  presentation_quantity_not_multiple: '这个SKU的件数，照片里的凑不整，请换一张件数合适的照片',
  presentation_too_many_copies: 'SKU数量排版超出安全复制范围，请换一张件数更多的照片',
};

/** The image of a SKU, from its own photo. */
export async function standardize({ version = 1, presentation, ...input }: SkuInput): Promise<DrawnImage> {
  const content = contentOf(version, presentation);
  const { bytes, transform, measures } = await drawStandard(input, 'SKU原图', content);
  return {
    bytes,
    transform: {
      ...transform,
      version,
      text_policy: TEXT_POLICIES[version] ?? 'preserve_source',
      ...(version > 1 && { crop: 'deterministic_visible_bounds' }),
      ...(content.captions && { presentation: { ...presentation, ...content } }),
    },
    analysis: { ...measures },
  };
}

/** By the photo's digest. A photo always gives the same answer. */
const CUT_OUT = new Map<string, boolean>();

/** Whether a product can be cut out of its photo. A photo that can't be read is another matter. */
export async function canBeCutOut(
  draw: StandardInput['draw'],
  sha256: string,
  read: () => Promise<Buffer>,
): Promise<boolean> {
  const known = CUT_OUT.get(sha256);
  if (known !== undefined) return known;
  try {
    const { analysis } = await standardize({ draw, bytes: await read(), version: 2 });
    const isCutOut = analysis.bounds_kind !== 'conservative_full_frame';
    CUT_OUT.set(sha256, isCutOut);
    return isCutOut;
  } catch {
    return true;
  }
}

const TEXT_POLICIES: Readonly<Record<number, string>> = {
  3: 'render_confirmed_sku_specification_and_quantity',
  4: 'render_confirmed_sku_specification',
};

function contentOf(
  version: number,
  presentation: Partial<SkuPresentation> = {},
): Parameters<typeof drawStandard>[2] {
  const specification = isFilled(presentation.specification) ? presentation.specification.trim() : '';
  switch (version) {
    case 1:
      return { isWhole: true };
    case 2:
      return {};
    case 3: {
      const { copies, amount } = quantityOf(presentation);
      if (!specification) throw review('invalid_presentation_specification');
      return { copies, captions: [specification, `每份${amount}`] };
    }
    case 4:
      if (!specification) throw review('invalid_presentation_specification');
      return { captions: [specification] };
    default:
      throw review('unsupported_recipe_version', { version });
  }
}

/** How often the photo is shown, so that one sees as many pieces as a SKU has. */
function quantityOf({
  quantity = 0,
  unit = '',
  source_quantity = 0,
  source_unit = '',
}: Partial<SkuPresentation>): { copies: number; amount: string } {
  if (![quantity, source_quantity].every(count => Number.isSafeInteger(count) && count > 0))
    throw review('invalid_presentation_quantity');
  if (!isFilled(unit) || unit.trim() !== source_unit.trim()) throw review('invalid_presentation_unit');
  if (unit.trim().length > LONGEST_UNIT) throw review('presentation_unit_too_long');
  const copies = quantity / source_quantity;
  if (!Number.isInteger(copies)) throw review('presentation_quantity_not_multiple');
  if (copies > MOST_COPIES) throw review('presentation_too_many_copies', { copies });
  return { copies, amount: `${quantity}${unit.trim()}` };
}

function review(reason: keyof typeof REFUSALS, details?: Record<string, unknown>): NeedsReviewError {
  return new NeedsReviewError(REFUSALS[reason], reason, details);
}
