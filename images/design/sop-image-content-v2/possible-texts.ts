import type {
  DetailType,
  Evidence,
  FactStructure,
  ImageFact,
  PlanningSource,
  SellingPoint,
  ThemeKind,
} from '../../../contract/images/planned-image.ts';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { isFilled } from '../../../contract/payload.ts';
import { generalFacts } from '../../../contract/products/confirmed-facts.ts';
import { factPieces, listMembers, says } from '../../../contract/products/fact-pieces.ts';
import { closeUpFacts, fitsTemplate, lineOf } from '../sop-detail-template/texts.ts';

/** What the texts of images may come from. */
export interface EvidenceData {
  facts?: ImageFact[];
  skus?: DraftSku[];
  sources?: PlanningSource[];
  selling_points?: SellingPoint[];
}

/** A text that an image may have, with all that supports it. */
export interface EvidenceOption extends Evidence {
  /** The next ones are only in a selling point. */
  field?: string;
  fact_ids?: string[];
  /** The seller's own words. The fact says the same in others. */
  authored?: boolean;
  /** The next ones are only in a part of the product that a photo shows. */
  source_asset_id?: string;
  source_sha256?: string;
  region?: FactStructure['region'];
  structured?: FactStructure;
}

/** The facts that tell what the product is used for. */
const USAGE_FIELDS = ['用途', '使用场景', '适用场景'];
const MATERIAL_FIELDS = ['材质', '结构', '成分'];
const FUNCTION_FIELDS = ['功能', '效果', '功效'];

/**
 * The texts that an image of this kind can have. The others have theirs from all the data at once. A text that somebody has
 * chosen is among them when a fact says it, even if the program would show more of the fact.
 */
export function evidenceOptions(
  kind: ThemeKind | DetailType,
  { sources, selling_points, ...data }: EvidenceData,
  chosen = '',
): EvidenceOption[] {
  const facts = generalFacts(data);
  switch (kind) {
    case 'scene':
    case 'D3':
      return factEntries(facts, USAGE_FIELDS, chosen, listMembers);
    case 'product_detail':
    case 'D4':
      return closeUpEntries(facts, sources);
    case 'D7':
      return factEntries(facts, MATERIAL_FIELDS, chosen);
    case 'D2':
      return sellingEntries(selling_points, facts);
    case 'selling_point':
    case 'function_value':
      return sellingEntries(selling_points, facts).filter(entry => sellingTheme(entry) === kind);
    default:
      return [];
  }
}

/** What the product does is shown in another way than what else speaks for it. */
export function sellingTheme({ field = '', authored }: EvidenceOption): ThemeKind {
  return FUNCTION_FIELDS.includes(field) && !authored ? 'function_value' : 'selling_point';
}

function factEntries(
  facts: ImageFact[],
  fields: string[],
  chosen: string,
  textsOf = (piece: string) => [piece],
): EvidenceOption[] {
  const entries = facts
    .filter(({ field }) => fields.includes(field))
    .flatMap(({ id, value }) => {
      const texts = factPieces(value).flatMap(textsOf);
      return [...texts, ...(says(value, chosen) ? [chosen] : [])].map(text => ({ fact_id: id, text }));
    });
  return distinct(entries);
}

/** The adopted selling points. One in the seller's own words needs an id, so that its changes are noticed. */
function sellingEntries(points: SellingPoint[] = [], facts: ImageFact[]): EvidenceOption[] {
  const entries = points.flatMap(({ text, fact_ids, binding_id, id }): EvidenceOption[] => {
    if (!isFilled(text) || !Array.isArray(fact_ids)) return [];
    const own = facts.filter(fact => fact_ids.includes(fact.id));
    const source = own.find(({ value }) => says(value, text.trim()));
    const fact = source ?? own[0];
    const binding = binding_id || id;
    if (!fact || !(source || binding)) return [];
    return [
      {
        fact_id: fact.id,
        text: text.trim(),
        ...(binding && ({ binding_id: binding } satisfies Partial<Evidence>)),
        field: fact.field,
        fact_ids: [...new Set(fact_ids)],
        authored: !source,
      },
    ];
  });
  return distinct(entries);
}

function closeUpEntries(facts: ImageFact[], sources: PlanningSource[] = []): EvidenceOption[] {
  const photos = sources.filter(({ role }) => role === 'product_detail');
  return closeUpFacts(facts).flatMap(fact => {
    const named = fact.structured.asset_id;
    const photo = named ? photos.find(({ asset_id }) => asset_id === named) : photos[0];
    return photo && (named || photos.length === 1) ? closeUpEntry(fact, photo) : [];
  });
}

function closeUpEntry(
  fact: ReturnType<typeof closeUpFacts>[number],
  { asset_id, sha256 }: PlanningSource,
): EvidenceOption[] {
  const { id, structured } = fact;
  const region = structured.region ?? null;
  if (region !== null && !isRegion(region)) return [];
  return [
    {
      fact_id: id,
      text: lineOf(fact),
      source_asset_id: asset_id,
      source_sha256: sha256,
      region,
      structured,
    },
  ];
}

export function isRegion(region: unknown): boolean {
  if (!Array.isArray(region) || region.length !== 4 || !region.every(isShare)) return false;
  const [left, top, width, height] = region;
  return width > 0 && height > 0 && left + width <= 1 && top + height <= 1;
}

function isShare(value: unknown): boolean {
  return typeof value === 'number' && value >= 0 && value <= 1;
}

/** Each text once for a fact, and none that no image has room for. */
function distinct(entries: EvidenceOption[]): EvidenceOption[] {
  const keys = entries.map(({ fact_id, text }) => JSON.stringify([fact_id, text]));
  return entries.filter(({ text }, index) => fitsTemplate(text) && keys.indexOf(keys[index] ?? '') === index);
}
