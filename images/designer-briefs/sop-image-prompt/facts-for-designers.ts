import type { ImagePromptSettings } from '../../../contract/images/image-prompt-form.ts';
import { plannedImages } from '../../../contract/images/plan-draft.ts';
import { type ImageFact, type ImageSlot, isWaiting } from '../../../contract/images/planned-image.ts';
import { skuImageText } from '../../../contract/images/sku-image-wording.ts';
import { linesOf } from '../../../contract/images/texts.ts';
import { confirmedFacts, factText, holdsFor } from '../../../contract/products/confirmed-facts.ts';
import { factSentences } from '../../../contract/products/fact-pieces.ts';
import { withoutForbidden } from '../../../contract/products/forbidden-words.ts';
import { isForBuyers } from '../../../contract/products/private-facts.ts';
import { isOwnNote, SAYS_NAME } from '../../design/sop-image-director/fact-topics.ts';
import type { ImagePromptMaterial, InstructedJob, PlannedJob } from './exported-files.ts';
import { COUNT, nameOf, productPhotos } from './main-and-named-photos.ts';
import { skusNamedIn } from './named-in-texts.ts';
import type { Typed } from './sort-typed-wishes.ts';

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

export function tellProduct(
  job: InstructedJob,
  given: ImagePromptMaterial[],
  { name: typed = '' }: Pick<ImagePromptSettings, 'name'>,
  notes: Typed['notes'],
): ToldProduct {
  const { preparation } = job;
  const skus = skusOf(job);
  const materials = given.map(material => {
    const note = notes.get(material.id);
    const named = material.sku_ids.length > 0 ? [] : skusNamedIn(`${nameOf(material)}；${note ?? ''}`, skus);
    return {
      ...material,
      ...(note && { note }),
      sku_ids: [...material.sku_ids, ...named.map(({ id }) => id)],
    };
  });
  return {
    // In a brief for SKU images, the seller doesn't type it.
    name: (typed || preparation.name || job.form?.title || '').replace(/\s+/g, ' ').trim(),
    facts: factsOf(job, skus),
    skus,
    materials,
    photos: productPhotos(materials),
    images: job.local ? [] : openImages(job),
  };
}

function factsOf(job: InstructedJob, told: ToldSku[]): ToldFact[] {
  if (job.local) return [];
  const skus = job.form?.skus ?? [];
  return confirmedFacts(job.preparation.facts)
    .filter(fact => !SAYS_NAME.test(fact.field) && !isOwnNote(fact))
    .map(fact => {
      const fitting = new Set(skus.filter(sku => holdsFor(fact, [sku])).map(({ id }) => id));
      const only = fitting.size < skus.length ? told.filter(({ id }) => fitting.has(id)) : [];
      return { ...fact, value: openPart(factText(fact.value)), only };
    })
    .filter(({ value }) => value !== '');
}

/** The texts of planned images quote facts, too. An image that says nothing else stays out. */
function openImages(job: PlannedJob): ImageSlot[] {
  const ready = (plannedImages(job).images ?? []).filter(image => !isWaiting(image));
  return ready.flatMap(image => {
    const lines = linesOf(image.copy);
    const open = lines.map(line => withoutPrivate(job, line)).filter(line => line !== '');
    const isSilent = open.length === 0 && lines.length > 0;
    return isSilent ? [] : { ...image, copy: open.join('\n') };
  });
}

/** What the program has filled in from the product can quote a note of the seller. */
export function withoutPrivate(job: InstructedJob, text: string): string {
  const noted = job.local ? [] : confirmedFacts(job.preparation.facts).filter(isOwnNote);
  // A number such as a stock says nothing when it stands elsewhere.
  const notes = noted.flatMap(({ value }) => factSentences(value)).filter(note => /\p{L}{2}/u.test(note));
  return openPart(text, notes);
}

function openPart(text: string, notes: string[] = []): string {
  const isOpen = (said: string) => isForBuyers(said) && !notes.some(note => said.includes(note));
  return isOpen(text) ? text : factSentences(text).filter(isOpen).join('；');
}

function skusOf(job: InstructedJob): ToldSku[] {
  if (job.local)
    return job.form.skus.map(({ id, code, value1, contents }) => ({
      id,
      code,
      contents,
      name: value1,
      text: withoutForbidden(value1),
    }));
  return (job.form?.skus ?? []).map(sku => {
    const { id, code, source_quantity: quantity, source_unit } = sku;
    const name = clearSkuText(skuImageText(sku));
    const unit = factText(source_unit);
    // A single piece needs no word, and neither does a number that buyers read anyway.
    const contents = quantity && quantity > 1 && !COUNT.test(name) ? `${quantity}${unit || '件'}` : '';
    return { id, code, name, contents, text: withoutForbidden(name) };
  });
}

/** Nobody knows what "两片 / 2装" counts, and a slash is no word. */
export function clearSkuText(text: string): string {
  const [, named = text, count = ''] = /^(.+) \/ (\d+\p{L}?)装$/u.exec(text) ?? [];
  const isSaid = /^1\D?$|^$/.test(count) || COUNT.test(named);
  return `${named}${isSaid ? '' : ` ${count.replace(/\d$/, '$&件')}`}`.replaceAll(' / ', ' ');
}
