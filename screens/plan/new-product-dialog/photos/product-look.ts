import type { ConfirmedMetadata, IntakeReceipt } from '../../../../contract/products/photo-recognition.ts';
import type { PhotosState } from './index.ts';

/** What the photos tell about the product. */
export interface ProductLook {
  appearance: string;
  /** How the sizes of the product's parts compare. */
  relations: string[];
}

type Facts = Pick<PhotosState, 'photos' | 'receipt' | 'writtenLook'>;

/** The seller's own words, else what the main photo shows, else what all photos show together. */
export function lookOf({ photos, receipt, writtenLook }: Facts): ProductLook {
  if (writtenLook) return writtenLook;
  const main = photos.find(({ role }) => role === 'product_primary');
  const seen = main && receipt?.image_metadata_candidates[main.ref_key];
  return {
    appearance: seen?.appearance.value || receipt?.appearance.value || '',
    relations: seen?.relations.value ?? receipt?.relations.value ?? [],
  };
}

/** Why nothing was recognised, in the model's words. */
export function reasonWithoutLook(
  receipt: IntakeReceipt | null,
  { appearance, relations }: ProductLook,
): string {
  if (!receipt || (appearance && relations.length > 0)) return '';
  return receipt.appearance.reason || receipt.relations.reason || '';
}

/** What each photo tells. The seller's own words hold for all of them. */
export function lookByPhoto(
  { photos, receipt, writtenLook }: Facts,
  confirmed: boolean,
): Record<string, ConfirmedMetadata> {
  return Object.fromEntries(
    photos.map(({ ref_key }) => {
      const { appearance, relations } = receipt?.image_metadata_candidates[ref_key] ?? {};
      const seen = { appearance: appearance?.value ?? '', relations: relations?.value ?? [] };
      return [ref_key, withConfirmation(writtenLook ?? seen, confirmed)];
    }),
  );
}

export function withConfirmation(
  { appearance, relations }: ProductLook,
  confirmed: boolean,
): ConfirmedMetadata {
  return { appearance: { value: appearance, confirmed }, relations: { value: relations, confirmed } };
}

/** The sentences of a text for one line. Models like to repeat themselves. */
export function inOneLine(text: string): string {
  const sentences = text.split(/[。；;\n]/).map(sentence => sentence.trim());
  return [...new Set(sentences.filter(Boolean))].join('；');
}

/** The relations as the seller has typed them. */
export function splitRelations(text: string): string[] {
  return text
    .split(/[、,，\n]/)
    .map(relation => relation.trim())
    .filter(Boolean);
}
