/*
 * Builds sample products from short descriptions, in the shape that the planner takes. The
 * functions for the products hold plain data, and `describe` turns it into attachments, facts,
 * selling points and SKUs that refer to one another by generated ids. Every call builds new
 * objects, so a caller may change a product without affecting the next one. Ids and digests derive
 * from names and positions, which keeps them equal from run to run.
 */
import type { DraftSku } from '../../contract/listings/drafts.ts';
import type { Attachment } from '../../contract/products/attachments.ts';
import type { PhotoRole } from '../../contract/products/photo-roles.ts';
import type { ProductFact } from '../../contract/products/preparation.ts';
import { freezeSources } from '../../images/design/photos/sop-source-images.ts';
import type { PlannedProduct } from '../../images/plans/planned-product.ts';
import { textDigest } from '../../platform/digest.ts';

/** Three products as sellers have them: two with all that is known about them, and one that was just begun. */
export const PRODUCTS = { tape, box, cup };

/**
 * The short form of a product. Its parts refer to one another by readable keys: selling points and
 * `shows` name a fact's field, and a photo's `skus` hold SKU ids. A misspelt field raises no
 * error; the link is just missing.
 */
interface Described {
  name: string;
  /** By field. The first fact is the name. */
  facts?: Record<string, string | string[]>;
  /** What the seller has adopted, with the fields that support it. */
  sellingPoints?: Record<string, string[]>;
  /**
   * Adopted text like the selling points. Without it, the product gets no description entry.
   */
  description?: string;
  photos: { name: string; role: PhotoRole; skus?: string[]; shows?: string }[];
  skus: { id: string; value1: string; value2?: string; quantity?: number; unit?: string }[];
}

/**
 * The fullest of the samples: with a description, a photo that shows a fact, a style reference and
 * a photo for each SKU. The life of a plan is played with it, and a step there looks for its field
 * 尺寸.
 */
function tape(): PlannedProduct {
  return describe({
    name: '透明双面胶带',
    facts: {
      特点: '可按长度裁剪，胶面透明，撕下后墙面无残胶',
      用途: '粘贴挂钩，固定插线板，固定地垫边角',
      材质: '亚克力胶层，红色PET离型膜',
      尺寸: '胶带宽3厘米，厚1毫米',
      使用步骤: ['擦净并晾干墙面', '剪下需要的长度', '贴好后按压30秒'],
      包装清单: '胶带1卷',
      适配表面: '瓷砖、玻璃、光滑木板',
      注意事项: '掉灰的墙面和墙纸不能用',
      结构: '胶层在中间，离型膜在外侧',
      商品细节: '卷芯内侧有撕口',
    },
    sellingPoints: {
      '多长自己剪，不浪费': ['特点'],
      '胶面透明，贴上不显眼': ['特点'],
      撕下后墙面无残胶: ['特点'],
    },
    description: '贴挂钩、插线板和地垫用的透明双面胶带，整卷出售，用多长剪多长。',
    photos: [
      { name: '正面.jpg', role: 'product_primary' },
      { name: '侧面.jpg', role: 'product_side' },
      { name: '撕口.jpg', role: 'product_detail', shows: '商品细节' },
      { name: '3米.jpg', role: 'product_front', skus: ['s1'] },
      { name: '5米.jpg', role: 'product_front', skus: ['s2'] },
      { name: '10米.jpg', role: 'product_front', skus: ['s3'] },
      { name: '浅灰墙面.jpg', role: 'style_reference' },
    ],
    skus: [
      { id: 's1', value1: '透明', value2: '3米×1卷', quantity: 1, unit: '卷' },
      { id: 's2', value1: '透明', value2: '5米×1卷', quantity: 1, unit: '卷' },
      { id: 's3', value1: '透明', value2: '10米×1卷', quantity: 1, unit: '卷' },
    ],
  });
}

/**
 * Differs from the tape in what it lacks: it has no description, no photo tied to a fact, and none
 * for the SKU `s3`.
 */
function box(): PlannedProduct {
  return describe({
    name: '折叠收纳箱',
    facts: {
      特点: '不用时折成4厘米厚，前面有透明窗，箱盖双向开合',
      用途: '放换季衣物，放孩子的玩具，放床底的被子',
      材质: '牛津布面，PP硬板内衬',
      容量: '小号25升，中号45升，大号66升',
      结构: '两侧提手，双头拉链，底部加硬板',
      包装清单: '收纳箱1个，底板1块',
      使用步骤: ['撑开箱体', '铺平底板', '装好后拉上箱盖'],
    },
    sellingPoints: { 不用时折成4厘米厚: ['特点'], 不开箱就看得见里面: ['特点'] },
    photos: [
      { name: '大号正面.jpg', role: 'product_primary' },
      { name: '折叠后.jpg', role: 'product_side' },
      { name: '小号.jpg', role: 'product_front', skus: ['s1'] },
      { name: '中号.jpg', role: 'product_front', skus: ['s2'] },
    ],
    skus: [
      { id: 's1', value1: '米白色', value2: '小号25升', quantity: 1, unit: '个' },
      { id: 's2', value1: '米白色', value2: '中号45升', quantity: 1, unit: '个' },
      { id: 's3', value1: '米白色', value2: '大号66升', quantity: 1, unit: '个' },
    ],
  });
}

/**
 * The sparse case: one photo, no facts besides the name, and a SKU with an empty value and no
 * quantity.
 */
function cup(): PlannedProduct {
  return describe({
    name: '陶瓷马克杯',
    photos: [{ name: 'IMG_2041.jpg', role: 'product_primary' }],
    skus: [{ id: 's1', value1: '' }],
  });
}

function describe({ name, facts = {}, sellingPoints = {}, ...product }: Described): PlannedProduct {
  // No image file is read. The digest is that of the file name, so two photos with the same name
  // would get the same one.
  const attachments: Attachment[] = product.photos.map(({ name, role, skus = [] }, index) => ({
    id: `photo-${index + 1}`,
    name,
    role,
    sku_ids: skus,
    sha256: textDigest(name),
    dimensions: { width: 1600, height: 1600 },
  }));
  // The name goes first and becomes `f1`; the others follow in the order of their description. For
  // the tape, 特点 is `f2` and 商品细节 is `f11`.
  const stated = Object.entries({ 商品名称: name, ...facts }).map(([field, value], index): ProductFact => {
    // `findIndex` gives -1 when no photo shows the field; `shown` is then false, and spreading it
    // adds nothing. For 商品细节 of the tape it gives 2, so the fact points to `photo-3`.
    const photo = product.photos.findIndex(({ shows }) => shows === field);
    const shown = photo >= 0 && { type: 'product_detail', structured: { asset_id: attachments[photo]?.id } };
    // Local clients store lists, too.
    return {
      id: `f${index + 1}`,
      field,
      value: value as string,
      source: '卖家',
      status: 'confirmed',
      ...shown,
    };
  });
  // The ids come in the order of the facts, not of `fields`. A field without a fact is skipped.
  const idsOf = (fields: string[]) =>
    stated.filter(({ field }) => fields.includes(field)).map(({ id }) => id);
  const points = Object.entries(sellingPoints).map(([text, fields], index) => ({
    binding_id: `p${index + 1}`,
    text,
    fact_ids: idsOf(fields),
  }));
  // The time is fixed, so that two runs yield the same product.
  const adopted = { source: 'manual', status: 'adopted' as const, created_at: '2026-12-31T00:00:00.000Z' };
  return {
    id: textDigest(name),
    preparation: {
      revision: 1,
      name,
      facts: stated,
      attachments,
      copy_skills: {
        ...(points.length > 0 && {
          selling_points: {
            adopted: { ...adopted, id: 'points', skill: 'selling_points', value: points },
            candidate: null,
          },
        }),
        ...(product.description && {
          description: {
            adopted: { ...adopted, id: 'description', skill: 'description', value: product.description },
            candidate: null,
          },
        }),
      },
    },
    form: { title: name, skus: product.skus.map(sku) },
    builder_revision: 1,
    item_code: 'SP-1',
    sources: freezeSources(attachments),
  };
}

/**
 * Without a quantity, all three source fields are left out, not set to undefined. Empty values are
 * dropped before joining: 透明 and 3米×1卷 give "透明 3米×1卷", while a lone value gets no trailing space.
 */
function sku({ id, value1, value2 = '', quantity, unit }: Described['skus'][number]): DraftSku {
  const specification = [value1, value2].filter(Boolean).join(' ');
  return {
    id,
    code: id,
    value1,
    value2,
    price: null,
    stock: 5000,
    image: '',
    ...(quantity && {
      source_specification: specification,
      source_quantity: quantity,
      source_unit: unit,
    }),
  };
}
