/*
 * Brings a model's loose description of a photo into one fixed form. `cleanMetadata` lays the
 * answer over the empty metadata, unwraps each field and then replaces the known ones with checked
 * values. Statements about size that ended up in the appearance are copied to the relations if
 * none are there.
 */
import type { Payload } from '../../../contract/commands/index.ts';
import { asList, isFilled, isRecord } from '../../../contract/payload.ts';
import { isQuantity, type PhotoMetadata } from '../../../contract/products/photo-recognition.ts';

/**
 * Has no g flag, so `test` keeps no position between calls.
 */
const SIZE_WORDS = /深浅|深度|长宽|宽度|高度|大小|尺寸|比例|相近|增大|变小/;

/** What a photo tells while nothing is known about it. */
export function emptyMetadata(ref_key: string): PhotoMetadata {
  return {
    appearance: { status: 'pending', value: '', reason: '照片里没有识别出外观' },
    relations: { status: 'pending', value: [], reason: '照片里没有识别出大小关系' },
    blur_dimensions: { status: 'pending', value: '' },
    is_blurry: false,
    depicted_quantity: null,
    depicted_unit: null,
    matched_image_ref: ref_key,
  };
}

/** Models answer in several forms: a value can stand alone or in a record, and its reason in the record or beside it. */
export function cleanMetadata(metadata: unknown, ref_key: string): PhotoMetadata {
  // A field of the answer replaces the whole default, including its reason: an appearance with
  // only a value ends up with an empty reason.
  const said: Payload = { ...emptyMetadata(ref_key), ...(isRecord(metadata) ? metadata : {}) };
  const appearance = inRecord(said.appearance);
  const relations = inRecord(said.relations);
  const look = firstText(appearance.value, appearance.text, said.appearance_text);
  const statements = asList([relations.value, relations.items].find(Array.isArray))
    .filter(isFilled)
    .map(statement => statement.trim());
  // For "透明玻璃；高度约为宽度的两倍" the second piece is rescued, and the appearance keeps its full text.
  const rescued = statements.some(isAboutSize) ? [] : sizeStatements(look);
  // Spread first, so that unknown fields survive but can't displace the cleaned ones. The status
  // is pending whatever the model claims.
  return {
    ...said,
    appearance: {
      status: 'pending',
      value: look,
      reason: firstText(appearance.reason, appearance.empty_reason, said.appearance_reason),
    },
    relations: {
      status: 'pending',
      value: [...statements, ...rescued],
      reason: firstText(relations.reason, relations.empty_reason, said.relations_reason),
      ...(rescued.length > 0 && ({ source: 'appearance' } satisfies Partial<PhotoMetadata['relations']>)),
    },
    blur_dimensions: { status: 'pending', value: firstText(inRecord(said.blur_dimensions).value) },
    is_blurry: said.is_blurry === true,
    depicted_quantity: isQuantity(said.depicted_quantity) ? said.depicted_quantity : null,
    depicted_unit: firstText(said.depicted_unit) || null,
    matched_image_ref: said.matched_image_ref,
  };
}

function inRecord(value: unknown): Payload {
  return isRecord(value) ? value : { value };
}

function firstText(...values: unknown[]): string {
  // Skips blank texts, so an empty value doesn't hide a later one.
  return values.find(isFilled)?.trim() ?? '';
}

/** What a description of the appearance says about sizes. */
function sizeStatements(appearance: string): string[] {
  // Commas and the Latin full stop don't split, so "高度10.5" stays whole.
  const pieces = appearance.split(/[。；;\r\n]/).map(piece => piece.trim());
  return [...new Set(pieces.filter(isAboutSize))];
}

function isAboutSize(statement: string): boolean {
  return SIZE_WORDS.test(statement);
}
