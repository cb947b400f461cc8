/*
 * Times the check of a draft in this process, without a browser. The draft and its category rules
 * are built once, outside the timed part, and each round runs the sections and then the hints on
 * the same two objects.
 */
import type { AttributeDefinition } from '../contract/listings/category-rules.ts';
import type { Draft, DraftAsset, DraftSku } from '../contract/listings/drafts.ts';
import { testDraft } from '../contract/listings/test-draft.ts';
import {
  type AttributeState,
  attributeScope,
  builderCheckHints,
  ListingCheckSections,
} from '../contract/readiness/index.ts';

const ROUNDS = 500;
/**
 * These first rounds are run and timed but left out of the median, since code runs slower until
 * the engine has optimized it.
 */
const WARM_UP = 100;
const ROWS = Array.from({ length: 100 }, (_, row) => row);

/** The time in which the page finds what a large draft still needs, in milliseconds. It does this after every edit. */
export function readinessFigure(): number {
  const draft = largeDraft();
  const attributeState = largeRules(draft);
  const times = Array.from({ length: WARM_UP + ROUNDS }, () => {
    const began = performance.now();
    builderCheckHints(draft, ListingCheckSections(draft, [], { attributeState }));
    return performance.now() - began;
  });
  // With 500 times, this is index 250, the upper of the two middle ones.
  return times.slice(WARM_UP).toSorted((a, b) => a - b)[ROUNDS / 2] ?? Number.NaN;
}

/** Every third SKU and attribute has errors. */
function largeDraft(): Draft {
  // Row 37 has 颜色7 and 300ml, so no pair of values occurs twice. Rows 0, 3, 6 up to 99 lack price
  // and image.
  const skus = ROWS.map(
    (row): DraftSku => ({
      id: `sku-${row}`,
      code: `MUG-${row}`,
      value1: `颜色${row % 10}`,
      value2: `${Math.floor(row / 10)}00ml`,
      price: row % 3 ? 19.9 : null,
      stock: 200,
      image: row % 3 ? `image-${row}` : '',
    }),
  );
  const assets = ROWS.map((row): DraftAsset => {
    const file = `${row}.png`;
    return { id: `image-${row}`, name: file, category: 'sku', file, sha256: '' };
  });
  const attributes = ROWS.map(row => ({ name: `属性${row}`, value: row % 3 ? '陶瓷' : '' }));
  const form = { title: '加厚陶瓷马克杯', spec1: '颜色', spec2: '容量', skus, attributes };
  return testDraft({ form, assets });
}

/**
 * The names must equal those of the draft's attributes, and the scope is derived from that same
 * draft, so that the rules belong to it.
 */
function largeRules(draft: Draft): AttributeState {
  const fields = ROWS.map(
    (row): AttributeDefinition => ({
      name: `属性${row}`,
      type: 'select',
      required: true,
      important: true,
      options: ['塑料', '金属', '木质', '玻璃'],
      options_complete: true,
      search: false,
      multiple: false,
      free: false,
    }),
  );
  const schema = { fields, sources: ['平台'], warnings: [], platform: true, platform_rules: true };
  return { scope: attributeScope(draft), schema };
}
