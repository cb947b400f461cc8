import type { ImagePromptSettings } from '../../../contract/image-briefs.ts';
import type { ImageSlot } from '../../../contract/image-suite.ts';
import type { ImagePromptMaterial } from './materials.ts';
import { photosAbout } from './photos.ts';
import { subjectOf } from './subjects.ts';
import type { ToldProduct } from './told-product.ts';
import { type PhotographedSubject, unplannedSubjects } from './unplanned.ts';

const INTRODUCTIONS = ['标准主图', '商品总览'];

export function plannedSubjects(kind: 'main' | 'detail', product: ToldProduct): PhotographedSubject[] {
  return product.images
    .filter(image => image.kind === kind)
    .toSorted((one, other) => one.order - other.order)
    .map(image => {
      const subject = subjectOf(image, product.materials);
      return { ...subject, photos: plannedPhotos(image, subject.words, product) };
    });
}

/** A model gets the photos of the plan. Whoever reads the texts also needs to see what they speak of. */
function plannedPhotos(
  { reference_ids }: ImageSlot,
  words: string[],
  { name, materials, photos }: ToldProduct,
): ImagePromptMaterial[] {
  const planned = materials.filter(({ id }) => reference_ids.includes(id));
  const [main, ...others] = photosAbout(words.filter(word => word !== name).join(), photos);
  const first = planned.length > 0 || !main ? planned : [main];
  return [...new Set([...first, ...others])];
}

/** What the planned images don't say already. They have introduced the product, too. */
export function newSubjects(
  kind: 'main' | 'detail',
  count: number,
  planned: PhotographedSubject[],
  product: ToldProduct,
  settings: ImagePromptSettings,
): PhotographedSubject[] {
  if (planned.length >= count) return [];
  const told = planned.flatMap(({ words }) => words);
  const isTold = (word: string) => told.some(other => other.includes(word) || word.includes(other));
  const titles = new Set(planned.map(({ title }) => title));
  return unplannedSubjects(kind, count, product, settings).filter(({ title, words }) => {
    const isIntroduced = planned.length > 0 && INTRODUCTIONS.includes(title);
    const isNew = !isIntroduced && (words.length > 0 ? !words.every(isTold) : !titles.has(title));
    titles.add(title);
    return isNew;
  });
}
