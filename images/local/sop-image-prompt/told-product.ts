import { confirmedFacts, factText, skuImageText, skuValues } from '../../../contract/fact-texts.ts';
import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { type ImageSlot, isWaiting } from '../../../contract/image-suite.ts';
import { plannedImages } from '../../../contract/planned-images.ts';
import { isForBuyers } from '../../design/sop-image-director/for-buyers.ts';
import type { ImagePromptMaterial, InstructedJob } from './materials.ts';

/**
 * What a stranger learns of a product, who has never seen it. Nothing of it tells what the product costs, who delivers it or
 * which stores sell it.
 */
export interface ToldProduct {
  name: string;
  facts: ToldFact[];
  skus: ToldSku[];
  materials: ImagePromptMaterial[];
  /** Those that can be made. Others wait for facts. */
  images: ImageSlot[];
}

export interface ToldFact {
  field: string;
  value: string;
}

export interface ToldSku {
  id: string;
  code: string;
  /** By these words, buyers choose it. */
  name: string;
  /** What stands on its image. */
  text: string;
  /** What is delivered, if that is known. */
  contents: string;
}

/** Whoever sells a product wouldn't tell these to a stranger. */
const PRIVATE =
  /供应|厂家|工厂|货源|来源|链接|网址|店铺|成本|进货|采购|进价|运费|快递|加价|利润|佣金|库存|https?:/i;

export function tellProduct(
  job: InstructedJob,
  materials: ImagePromptMaterial[],
  { name: typed = '' }: Pick<ImagePromptSettings, 'name'>,
): ToldProduct {
  const { preparation } = job;
  return {
    // In a brief for SKU images, the seller doesn't type it.
    name: (typed || preparation.name || job.form?.title || '').trim(),
    facts: job.local ? [] : factsOf(job.preparation.facts),
    skus: skusOf(job),
    materials,
    images: job.local ? [] : (plannedImages(job).images ?? []).filter(image => !isWaiting(image)),
  };
}

function factsOf(facts: Parameters<typeof confirmedFacts>[0]): ToldFact[] {
  return confirmedFacts(facts)
    .map(({ field, value }) => ({ field, value: factText(value) }))
    .filter(({ field, value }) => value !== '' && !PRIVATE.test(`${field} ${value}`))
    .filter(({ field, value }) => isForBuyers(field) && isForBuyers(value));
}

function skusOf(job: InstructedJob): ToldSku[] {
  if (job.local)
    return job.form.skus.map(({ id, code, value1, contents }) => ({
      ...{ id, code, contents, name: value1, text: value1 },
    }));
  return (job.form?.skus ?? []).map(sku => {
    const { id, code, source_quantity: quantity, source_unit } = sku;
    const unit = factText(source_unit);
    return {
      ...{ id, code, name: skuValues(sku), text: skuImageText(sku) },
      contents: quantity && unit ? `${quantity}${unit}` : '',
    };
  });
}
