/*
 * Turns the words added to SKU texts into claims, each with a key and a mark for whether somebody
 * has confirmed it. `importClaims` stores claims from a confirmation record in the preparation,
 * where `claimsOf` finds them later. Both rely on the digest of `productScope`: when the product's
 * name or facts change, imported claims stay stored but no longer match.
 */
import type { Payload } from '../../../contract/commands/index.ts';
import type { DraftForm } from '../../../contract/listings/drafts.ts';
import { isRecord } from '../../../contract/payload.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { values } from '../../../contract/skus/sop-sku-limits.ts';
import type {
  AcceptedClaim,
  ClaimConfirmation,
  CopyClaim,
  ImportedClaim,
} from '../../../contract/skus/texts.ts';
import { refuse } from '../../../platform/refusal.ts';
import type { CopiedDraft, CopiedProduct, SkuCopyCaller } from './index.ts';

const USUAL_CONDITIONS = '以商品实际情况为准';
const MOST_TEXTS = 100;
const LONGEST_TEXT = 1000;

/** Words that are added to SKU texts. */
export interface AddedWords {
  text: string;
  /** Empty for the usual ones. */
  conditions: string;
  confirmed?: boolean;
}

/** The claims that are made with added words, each of them once. */
export function claimsOf(
  added: AddedWords[],
  {
    preparation,
    scope,
    hash,
  }: { preparation: PreparationRecord; scope: string; hash(value: unknown): string },
): CopyClaim[] {
  const { imported_copy_claims = [], copy_claims = [] } = preparation;
  const claims = added
    .filter(({ text }) => text !== '')
    .map(({ text, conditions, confirmed = false }): CopyClaim => {
      // Empty conditions match an imported claim whatever its conditions are, and the claim then
      // takes those over. Other conditions have to be equal.
      const imported = imported_copy_claims.find(
        claim =>
          claim.text === text &&
          claim.scope === scope &&
          (conditions === '' || claim.conditions === conditions),
      );
      const content = { text, conditions: conditions || imported?.conditions || USUAL_CONDITIONS, scope };
      // The key covers text, conditions and scope, but not the confirmation. A claim that was
      // accepted under other conditions or for another scope therefore doesn't count.
      const key = hash(content);
      const accepted = copy_claims.some(claim => claim.key === key);
      return { ...content, key, confirmed: confirmed || imported !== undefined || accepted };
    });
  // The first claim with a key stays, together with its own `confirmed`.
  return claims.filter(({ key }, index) => claims.findIndex(claim => claim.key === key) === index);
}

/** The claims that the seller accepts by applying them. */
export function acceptedClaims(claims: readonly CopyClaim[]): AcceptedClaim[] {
  const at = new Date().toISOString();
  return claims.filter(({ confirmed }) => !confirmed).map(claim => ({ ...claim, source: '用户采用', at }));
}

/**
 * Checks everything before it writes, so a refused record leaves the earlier claims in place.
 */
export function importClaims(
  { hash }: Pick<SkuCopyCaller, 'hash'>,
  { preparation }: CopiedProduct,
  { form }: CopiedDraft,
  { record }: Payload,
): ImportedClaim[] {
  if (!isConfirmation(record)) throw refuse('确认记录不完整，或其中的文案过多、过长');
  const { matrix, attachments = [] } = preparation;
  const { texts, conditions, source, confirmed_at, source_sha256 } = record;
  // Compares whole codes instead of searching the text: "SPU：A-12" gives "SPU" and "A-12", which
  // doesn't match a product "A-1".
  const named = record.scope.split(/[^A-Za-z0-9-]+/);
  if (!matrix?.spu_code) throw refuse('这个商品没有来源表，不能导入确认记录');
  if (!named.includes(matrix.spu_code)) throw refuse('确认记录不属于这个商品，未导入任何文案');
  if (!attachments.some(({ sha256 }) => sha256 === source_sha256))
    throw refuse('确认记录的来源文件不在商品资料中，请先添加该文件');

  const scope = productScope(preparation, form, hash);
  const record_hash = hash(record);
  const claims = texts.map(text => ({
    text,
    conditions,
    scope,
    source,
    confirmed_at,
    source_sha256,
    record_hash,
  }));
  // Replaces the claims of an earlier import instead of adding to them.
  preparation.imported_copy_claims = claims;
  return claims;
}

function isConfirmation(record: unknown): record is ClaimConfirmation {
  if (!isRecord(record) || record.status !== 'user_confirmed' || !Array.isArray(record.texts)) return false;
  const { texts, confirmation_source, confirmed_by, conditions, scope, source_sha256 } = record;
  // These have to be texts with at least one character, while `texts` itself may be empty or
  // contain empty entries.
  const required = [confirmation_source, confirmed_by, conditions, scope, source_sha256];
  return (
    required.every(text => typeof text === 'string' && text) &&
    texts.length <= MOST_TEXTS &&
    texts.every(text => typeof text === 'string' && text.length <= LONGEST_TEXT)
  );
}

/** A digest of everything that texts are written for. Texts and claims count only for the same product. */
export function productScope(
  { name, source, matrix, attachments = [], facts = [] }: PreparationRecord,
  form: DraftForm,
  hash: (value: unknown) => string,
): string {
  // The SKU ids count as well, so adding or removing a SKU gives another scope. Their texts are
  // left out: applying words must not make the claims for them invalid.
  return hash({
    name,
    source,
    spu: matrix?.spu_code,
    source_hash: matrix?.source_hash,
    attachments: attachments.map(({ id, sha256 }) => [id, sha256]),
    facts: facts.map(({ id, field, value, source }) => [id, field, value, source]),
    ids: values(form).map(({ id }) => id),
  });
}
