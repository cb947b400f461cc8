/*
 * Puts together the design of one image from its content and from the images that its suite
 * already has. The earlier images decide which cameras count as taken, which stage of persuasion
 * comes next and which image this one must differ from. The chosen framework is then joined with
 * the content, the visual DNA and fixed rules for text and colour. The suite gets no new image
 * here, so its list has to be up to date before each call.
 */
import type { ImageDesign } from '../../../contract/images/designs.ts';
import type { ImageKind, ImageRole, ImageSlot } from '../../../contract/images/planned-image.ts';
import { designedCopy } from '../../../contract/images/texts.ts';
import { factText } from '../../../contract/products/confirmed-facts.ts';
import { actionIn } from './claims.ts';
import { chooseFramework, compositionLabel } from './compositions.ts';
import type { contentDesign } from './design-from-texts.ts';
import { isName } from './messages.ts';
import type { Suite } from './one-image.ts';
import { isNear } from './pictures.ts';

/** The design of an image: what it says, and how it is composed beside the others of its suite. */
export function designFor(
  suite: Suite,
  kind: ImageKind,
  size: ImageDesign['aspect_ratio'],
  content: ReturnType<typeof contentDesign>,
  change: string,
): { design: ImageDesign; decision: ReturnType<typeof chooseFramework>['decision'] } {
  // The first line alone decides whether the image shows an action; without texts it is empty.
  const [text = ''] = content.allowed_text_exact;
  const isAction = actionIn(text) !== undefined;
  const copy = designedCopy(content.allowed_text_exact);
  // The image just before this one counts, and so does any with the same words. Images without
  // words aren't alike for that reason, or each of them would block the cameras of all the others.
  const alike = suite.images.filter(
    (image, index) => index === suite.images.length - 1 || (copy !== '' && image.copy === copy),
  );
  const { framework, decision } = chooseFramework(suite.frameworks, {
    role: frameworkRole(content.role, isAction, isName(content.evidence_binding)),
    lines: content.allowed_text_exact.length,
    dimensions: content.dimensions.length > 0,
    action: content.function_tuple !== null || isAction,
    near: isNear(kind, content.role),
    taken: alike.flatMap(({ recipe }) => recipe?.design?.camera ?? []),
  });
  // A square image isn't tall: at 800 × 800 the text goes beside the product.
  const isTall = size.height > size.width;
  const { dna } = suite;
  // The order of the spreads matters: content replaces members of the same name above it, and is
  // replaced by those below it.
  const design: ImageDesign = {
    ...(suite.counted && ({ version: 3, design_qa_version: 2 } satisfies Partial<ImageDesign>)),
    suite_copy_voice: factText(dna.copy_voice),
    framework: { id: framework.id, instruction: framework.instruction },
    ...content,
    ...(suite.counted &&
      ({
        persuasion_stage: stageOf(kind, suite.images),
        adjacent_difference: {
          previous_slot_id: suite.images.at(-1)?.id ?? null,
          required_changes: [change, compositionLabel(framework)],
        },
        visual_dna_id: dna.id,
        visual_dna_digest: dna.digest,
      } satisfies Partial<ImageDesign>)),
    product_region: { focus: '画面主体', relative_area: content.role === 'hero' ? 0.75 : 0.58 },
    text_region: {
      position: isTall ? '空白处，不压住商品' : '主体留白侧',
      maximum_area: 0.25,
    },
    alignment_axis: framework.axis,
    reading_path: isTall ? '先读字，再看实物' : '先看商品，再读字',
    camera: framework.camera,
    exception: [],
    font_hierarchy: '几行字并列时一样大',
    color_ratio: { neutral: 0.7, product: 0.25, accent: 0.05 },
    negative_constraints: [
      '不得出现给定文字以外的字',
      '不得改变真实商品身份',
      '不添加装饰性伪标签或虚构尺寸线',
      '不得给商品添加配件、赠品和认证标志',
    ],
    visual_dna: dna,
    aspect_ratio: size,
  };
  return { design, decision };
}

/** Some images are composed like those of another role. The one with the product's name shows all of the product. */
function frameworkRole(role: ImageRole, isAction: boolean, isName: boolean): ImageRole {
  // This changes the framework alone. The design keeps the role 'detail', and with it the product
  // area of 0.58.
  if (role === 'detail' && isName) return 'hero';
  return role === 'benefit' && isAction ? 'steps' : role;
}

/**
 * Expects the images before this one: the first main image identifies the product, later ones
 * persuade.
 */
function stageOf(kind: ImageKind, images: ImageSlot[]): string {
  if (kind !== 'main') return 'verify';
  return images.some(image => image.kind === 'main') ? 'persuade' : 'identify';
}
