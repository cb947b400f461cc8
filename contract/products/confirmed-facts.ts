import type { ImageFact } from '../images/planned-image.ts';
import type { DraftSku } from '../listings/drafts.ts';

/** The facts that images may show. */
export function confirmedFacts<Fact extends ImageFact>(facts: Fact[] = []): Fact[] {
  return facts.filter(({ id, status }) => status === 'confirmed' && typeof id === 'string' && id !== '');
}

/** Those that hold for every SKU. Others would be wrong on an image of the whole product. */
export function generalFacts({ facts, skus = [] }: { facts?: ImageFact[]; skus?: DraftSku[] }): ImageFact[] {
  return confirmedFacts(facts).filter(fact => holdsFor(fact, skus));
}

/** Whether a fact is true of all these SKUs. */
export function holdsFor(
  { sku_ids = [], requires }: Pick<ImageFact, 'sku_ids' | 'requires'>,
  skus: Pick<DraftSku, 'id' | 'value1' | 'value2'>[],
): boolean {
  return skus.every(
    sku =>
      (sku_ids.length === 0 || sku_ids.includes(sku.id)) && (!requires || skuValues(sku).includes(requires)),
  );
}

/** What a value says: a text, a number, or a list of these. Any other value says nothing. */
export function factText(value: unknown, separator = '；'): string {
  if (typeof value === 'string') {
    const stored = storedValue(value);
    return stored === undefined ? value.trim() : factText(stored, separator);
  }
  if (typeof value === 'number') return String(value);
  if (!Array.isArray(value)) return '';
  return value
    .map(member => factText(member, separator))
    .filter(text => text !== '')
    .join(separator);
}

/** Lists and records are stored as their JSON. */
function storedValue(text: string): unknown {
  if (!/^\s*(?:[[{]|(?:null|true|false)\s*$)/.test(text)) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/**
 * The two values that buyers choose a SKU by; "5条装" once when both are that. Its source may call it otherwise, so images show
 * only these.
 */
export function skuValues({ value1, value2 }: Pick<DraftSku, 'value1' | 'value2'>): string {
  const values = [value1, value2].map(value => factText(value));
  return [...new Set(values.filter(value => value !== ''))].join(' / ');
}

/** What makes a SKU another one to buyers. Its price and stock don't. */
export function skuIdentity(sku: DraftSku) {
  return {
    id: sku.id ?? null,
    value1: sku.value1 ?? null,
    value2: sku.value2 ?? null,
    source_specification: sku.source_specification ?? null,
    source_quantity: sku.source_quantity ?? null,
    source_unit: sku.source_unit ?? null,
  };
}
