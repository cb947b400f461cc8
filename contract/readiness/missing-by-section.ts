/*
 * Puts the judgements of all sections of a draft together with the counts that the screen shows.
 * The category rules and the last formal check come first, because several sections depend on
 * them. Each section is then judged on its own, and finally the check's refusals override the
 * results. The draft itself isn't changed.
 */
import type { Draft } from '../listings/drafts.ts';
import type { StoreRecord } from '../stores.ts';
import { builderFieldIssues, judgeCategory, NO_SCHEMA } from './attributes.ts';
import { attributeScope } from './check-signature.ts';
import { rowsOf, trimmed } from './draft-parts.ts';
import { currentCheck, hasPassed, judgeFormal, type LastCheck } from './formal-check.ts';
import { usableImages } from './image-categories.ts';
import type { AttributeState, CheckIssue, CheckSection, ListingReadiness } from './index.ts';
import { judgedBy } from './judgement.ts';
import { judgeSkus } from './skus.ts';
import { checkStores, chosenStores, judgeTarget } from './stores-and-day.ts';

/**
 * How far a draft is, section by section. The texts are the same as those of the formal check, so that the list of
 * hints shows each of them only once.
 */
export function ListingCheckSections(
  item: Draft,
  stores: StoreRecord[] = [],
  last: LastCheck & { attributeState?: AttributeState | null } = {},
): ListingReadiness {
  const { form } = item;
  const chosen = chosenStores(form, stores);
  // Rules that were read for another draft, store or category are dropped. After the seller picks
  // a new category, the old required attributes therefore don't block anything while the new rules
  // are loading.
  const rules = last.attributeState?.scope === attributeScope(item) ? last.attributeState.schema : NO_SCHEMA;
  const fields = builderFieldIssues(item, rules);
  // Leaves out images marked as unused, so a SKU that still points to one isn't counted in the
  // summary as having an image.
  const images = usableImages(item);
  const count = (category: string) => rowsOf(item.assets).filter(asset => asset.category === category).length;
  const summary = {
    main: count('main'),
    detail: count('detail'),
    sku: rowsOf(form.skus).filter(({ image }) => images.has(image)).length,
    attributes: rowsOf(form.attributes).length,
  };

  const title: CheckIssue = { kind: '缺失', target: 'basic', message: '商品标题：没有填写' };
  const main: CheckIssue = { kind: '缺失', target: 'materials', message: '缺少主图' };
  const detail: CheckIssue = { kind: '缺失', target: 'materials', message: '缺少详情图' };
  const formal = judgeFormal(last);
  // False for an outdated check and for one whose warnings still need approval, so neither can
  // make the category section ready.
  const isPassed = hasPassed(currentCheck(last));
  // A section that the check has refused isn't ready, even when nothing is missing here.
  const refused = new Set(formal.status === 'blocked' ? formal.hints.map(({ target }) => target) : []);
  const sections: CheckSection[] = [
    { key: 'target', label: '店铺与日期', ...judgeTarget(form, chosen) },
    { key: 'basic', label: '基础资料', ...judgedBy(trimmed(form.title) ? [] : [title]) },
    {
      key: 'materials',
      label: '素材',
      ...judgedBy([...(summary.main ? [] : [main]), ...(summary.detail ? [] : [detail])]),
    },
    { key: 'category', label: '类目与属性', ...judgeCategory(form, fields, rules.fields, isPassed) },
    { key: 'sku', label: 'SKU', ...judgeSkus(item, isPassed) },
    { key: 'formal', label: '正式检查', ...formal },
  ];
  // Only the status changes; the reasons stay with the formal section, so a blocked section can
  // have no issues of its own. This has to run before the count below, or a refused section would
  // count as passed.
  for (const section of sections) if (refused.has(section.key)) section.status = 'blocked';
  return {
    label: '资料检查',
    sections,
    passed: sections.filter(({ status }) => status === 'ready' || status === 'passed').length,
    total: sections.length,
    attributeIssues: fields.issues,
    storeChecks: checkStores(chosen),
    summary,
  };
}
