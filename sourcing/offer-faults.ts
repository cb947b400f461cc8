/*
 * Works out whether a preview can become a plan, and what stands in its way. `findings` expands
 * the SKUs into rows, gathers the faults of the content, of single rows and of the rows together,
 * and allows a plan only if there are none.
 */
import { MOST_SKUS } from '../contract/limits.ts';
import { excessSkus, UNREAD } from '../contract/recognized-messages.ts';
import type { SourcingContent, SourcingFindings } from '../contract/sourcing/preview.ts';
import { expandedRows, packSizes } from './packs.ts';
import { initialName } from './product-name.ts';
import { rowFaults, rowsFault } from './sku-faults.ts';
import { reductionSuggestions } from './too-many-skus.ts';

/** What follows from a preview: its rows with their prices, and all that keeps it from becoming a plan. */
export function findings(preview: SourcingContent): SourcingFindings {
  const rows = expandedRows(preview);
  const active = rows.filter(row => row.active);
  const positions = new Map(preview.skus.map(({ id }, index) => [id, index]));
  // Inactive rows don't have their own faults reported, nor do they count towards the limit, but
  // `rowsFault` gets them too.
  const errors = [...contentFaults(preview), ...active.flatMap(rowFaults)];
  if (active.length > MOST_SKUS) errors.push(excessSkus(active.length, MOST_SKUS));
  const fault = rows.length > 0 && rowsFault(rows);
  if (fault) errors.push(fault);
  return {
    errors,
    expanded_skus: rows.map((row, row_index) => ({
      ...row,
      base_index: positions.get(row.id) ?? 0,
      row_index,
    })),
    active_sku_count: active.length,
    sku_limit: MOST_SKUS,
    reduction_suggestions: reductionSuggestions(active),
    can_generate: errors.length === 0,
  };
}

function contentFaults(preview: SourcingContent): string[] {
  const { bundle, bundle_quantities, image_mode, category_path, skus, source } = preview;
  const faults: string[] = [];
  const sizes = packSizes(preview);
  // With three quantities but only two sizes from `packSizes`, the counts differ and the seller is
  // told. Without `bundle`, quantities aren't checked.
  if (bundle && (sizes.length === 0 || sizes.length !== bundle_quantities.length))
    faults.push('组合装件数有误，请填写不重复的整数，例如 1,3,5');
  if (!image_mode) faults.push('请确认图片用途');
  // Exactly three levels, none empty. An empty path splits into one empty level, so it fails as
  // well.
  const levels = category_path.split('→').map(level => level.trim());
  if (levels.length !== 3 || levels.includes('')) faults.push('请选择三级类目');
  // A plan can't be made without a name for its product.
  if (!initialName(source)) faults.push(UNREAD.title);
  if (skus.length === 0) faults.push(UNREAD.skus);
  if (!source.sku_matrix_complete) faults.push(UNREAD.someSkus);
  return faults;
}
