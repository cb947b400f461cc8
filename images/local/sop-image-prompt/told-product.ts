import { factSentences } from '../../../contract/fact-pieces.ts';
import { confirmedFacts, factText, holdsFor, skuImageText, skuValues } from '../../../contract/fact-texts.ts';
import { withoutForbidden } from '../../../contract/forbidden-words.ts';
import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import { type ImageFact, type ImageSlot, isWaiting } from '../../../contract/image-suite.ts';
import { linesOf } from '../../../contract/image-texts.ts';
import { plannedImages } from '../../../contract/planned-images.ts';
import { NAME_FIELD } from '../../design/sop-image-director/fact-topics.ts';
import { isForBuyers } from '../../design/sop-image-director/for-buyers.ts';
import type { ImagePromptMaterial, InstructedJob, PlannedJob } from './materials.ts';
import { productPhotos } from './photos.ts';

/**
 * What a stranger learns of a product, who has never seen it. Nothing of it tells what the product costs, who delivers it or
 * which stores sell it.
 */
export interface ToldProduct {
  name: string;
  facts: ToldFact[];
  skus: ToldSku[];
  materials: ImagePromptMaterial[];
  /** Those of the product itself. The first one shows best what it is. */
  photos: ImagePromptMaterial[];
  /** Those that can be made. Others wait for facts. */
  images: ImageSlot[];
}

export interface ToldFact extends ImageFact {
  value: string;
  /** The SKUs for which alone it is true. */
  only: ToldSku[];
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

/** Whoever sells a product wouldn't tell these to a stranger. A drill may well be made for factories. */
const PRIVATE_FIELD =
  /供[应货]|厂[家商]|工厂|公司|商家|货源|货号|来源|链接|网址|店[铺名]|成本|进货|采购|进价|运费|快递|加价|利润|佣金|库存|联系|电话$|手机号|微信|旺旺|地址/;
const PRIVATE_VALUE =
  /供应商|供货商|厂家|货源|进货|采购价|成本价?[：:\d]|进价|运费|加价|利润|佣金|旗舰店|专营店|专卖店|1688|旺旺|微信号?[：:]|https?:|www\.|(?<!\d)1[3-9]\d{9}(?!\d)/i;

export function tellProduct(
  job: InstructedJob,
  materials: ImagePromptMaterial[],
  { name: typed = '' }: Pick<ImagePromptSettings, 'name'>,
): ToldProduct {
  const { preparation } = job;
  const skus = skusOf(job);
  return {
    // In a brief for SKU images, the seller doesn't type it.
    name: (typed || preparation.name || job.form?.title || '').replace(/\s+/g, ' ').trim(),
    facts: factsOf(job, skus),
    skus,
    materials,
    photos: productPhotos(materials),
    images: job.local ? [] : publicImages(job),
  };
}

function factsOf(job: InstructedJob, told: ToldSku[]): ToldFact[] {
  if (job.local) return [];
  const skus = job.form?.skus ?? [];
  return confirmedFacts(job.preparation.facts)
    .map(fact => {
      const fitting = new Set(skus.filter(sku => holdsFor(fact, [sku])).map(({ id }) => id));
      const only = fitting.size < skus.length ? told.filter(({ id }) => fitting.has(id)) : [];
      return { ...fact, value: factText(fact.value), only };
    })
    .filter(({ field, value }) => value !== '' && field !== NAME_FIELD && isPublic(field, value));
}

/** The texts of planned images quote facts, too. An image that says nothing else stays out. */
function publicImages(job: PlannedJob): ImageSlot[] {
  const ready = (plannedImages(job).images ?? []).filter(image => !isWaiting(image));
  return ready.flatMap(image => {
    const lines = linesOf(image.copy);
    const open = lines.map(line => withoutPrivate(job, line)).filter(line => line !== '');
    if (open.length === 0 && lines.length > 0 && image.kind !== 'sku') return [];
    return [{ ...image, copy: open.join('\n') }];
  });
}

function isPublic(field: string, value: string): boolean {
  return !PRIVATE_FIELD.test(field) && !PRIVATE_VALUE.test(value) && isForBuyers(field) && isForBuyers(value);
}

/** What the program has filled in from the product can quote a fact that isn't for strangers. */
export function withoutPrivate(job: InstructedJob, text: string): string {
  if (job.local || text === '') return text;
  const secrets = confirmedFacts(job.preparation.facts)
    .map(({ field, value }) => ({ field, value: factText(value) }))
    .filter(({ field, value }) => value !== '' && !isPublic(field, value))
    .map(({ value }) => value);
  const sentences = factSentences(text);
  // A number such as a stock says nothing when it stands elsewhere.
  const quotes = (sentence: string) => (secret: string) =>
    sentence === secret || (/\p{L}{2}/u.test(secret) && sentence.includes(secret));
  const open = sentences.filter(sentence => !secrets.some(quotes(sentence)));
  return open.length < sentences.length ? open.join('；') : text;
}

function skusOf(job: InstructedJob): ToldSku[] {
  if (job.local)
    return job.form.skus.map(({ id, code, value1, contents }) => ({
      ...{ id, code, contents, name: value1, text: withoutForbidden(value1) },
    }));
  return (job.form?.skus ?? []).map(sku => {
    const { id, code, source_quantity: quantity, source_unit } = sku;
    return {
      ...{ id, code, name: skuValues(sku), text: withoutForbidden(skuImageText(sku)) },
      contents: quantity ? contentsOf(quantity, factText(source_unit)) : '',
    };
  });
}

/** A single piece needs no word, unless it is a box or a roll. */
function contentsOf(quantity: number, unit: string): string {
  return unit || quantity > 1 ? `${quantity}${unit || '件'}` : '';
}
