/*
 * Builds the visual style that the images of a suite share, taking each part from the store's
 * style where it has one and from a default otherwise. The parts are gathered first and digested
 * into an id, then both are digested together, so the same style gives the same id again.
 */
import type { VisualDna } from '../../../contract/images/designs.ts';
import type { ImageFact } from '../../../contract/images/planned-image.ts';
import { canonicalDigest } from '../../../platform/digest.ts';
import { isAbout } from './fact-topics.ts';

/**
 * Facts about these become `identity_refs`. The product's identity digest is made from their
 * values, so a changed list changes that digest.
 */
const IDENTITY_WORDS = ['品牌', '型号', '材质', '颜色', '结构', '包装', '配件'];

/** What all images of a suite have in common. The store's own style comes first. */
export function visualDNA(
  facts: ImageFact[],
  style: Record<string, unknown>,
  anchor_asset_id: string,
): VisualDna {
  const color = style.color ?? style.colors ?? ['干净的白色', '偏冷的浅灰'];
  const typography = style.typography ?? '清晰简洁的中文无衬线层级';
  const signatures = ['稳定的文字层级', '清晰的实物边界'];
  // `??` replaces only null and undefined: an empty text or list in the store's style is kept as
  // it is.
  const suite = {
    suite_visual_direction: style.suite_visual_direction ?? '清透现代、证据优先的商品视觉',
    color_dna: style.color_dna ?? {
      base: color,
      accent: '商品固有色',
      neutral: '白/浅灰',
      ratio: '浅色最多，商品固有色其次，强调色只用在一处',
    },
    background_art_direction:
      style.background_art_direction ?? '素色台面或真实使用环境的一角，和商品分得开，细节比商品少',
    lighting_dna: style.lighting_dna ?? {
      direction: '左前方',
      softness: '柔和',
      temperature: '中性日光，白色不偏黄',
      contrast: '中低',
      shadow: '一道贴着商品底部的自然阴影，落向右后方',
    },
    camera_dna: style.camera_dna ?? { lens: '自然视角', rhythm: '机位端正，不夸张变形' },
    product_rendering_dna: style.product_rendering_dna ?? {
      fidelity: '外形、颜色、印字和件数与商品照片一致',
      priority: '商品主体清晰',
    },
    typography_dna: style.typography_dna ?? typography,
    graphic_language: style.graphic_language ?? '字用深灰，不加花边和底纹',
    visual_signatures: style.visual_signatures ?? signatures,
    copy_voice: style.copy_voice ?? '短句直说，只写已确认的内容，不用感叹号',
    scene_language: style.scene_language ?? '真实使用地点的一角，东西少而自然',
    negative_style: style.negative_style ?? [
      '爆炸贴和满屏大字',
      '廉价促销元素',
      '塑料感和过度磨皮',
      'AI伪影',
    ],
  };
  // Depends on the content of `suite` alone. The anchor, the identity facts, `light`, `props` and
  // `camera_rhythm` are outside it and leave the id unchanged.
  const id = `suite-v2-${canonicalDigest(suite).slice(0, 12)}`;
  // Covers the id as well, so the id has to be made first.
  const digest = canonicalDigest({ ...suite, id });
  return {
    identity_refs: facts.filter(fact => isAbout(fact, IDENTITY_WORDS)).map(fact => fact.id),
    anchor_asset_id,
    color,
    typography,
    light: style.lighting ?? '柔光从左前方来，右侧用白板补亮暗部',
    signatures,
    props: '只用说明用途的日常物品，每张不超过三件，不带别的品牌',
    camera_rhythm: '相邻两张图换机位，也换远近',
    ...suite,
    id,
    digest,
    visual_dna_id: id,
    visual_dna_digest: digest,
  };
}
