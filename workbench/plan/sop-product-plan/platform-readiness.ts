/*
 * Collects what blocks a draft at its stores, category and attributes, together with warnings and
 * the evidence behind the answer. `p2Readiness` works out the target stores once and gives the
 * same list to the store points, the rule points and the evidence, so they can't disagree about
 * it. Each check is a row of code, field, reason and advice, with false as the reason when nothing
 * is wrong. The answer also depends on the clock, because rules expire.
 */
import { canonicalJson } from '../../../contract/canonical-json.ts';
import { categoryNames, type DraftForm, targetStores } from '../../../contract/listings/drafts.ts';
import type { PlatformEvidence, ReadinessResult } from '../../../contract/products/plan-readiness.ts';
import type { FrozenCategoryRules } from '../../../contract/products/preparation.ts';
import { rowsOf, trimmed } from '../../../contract/readiness/draft-parts.ts';
import type { StoreRecord } from '../../../contract/stores.ts';
import { attributePoints, missingImportant } from './attribute-readiness.ts';
import { blockingItems, type Point, readinessOf } from './blocking-items.ts';
import { storePoints } from './store-readiness.ts';

/**
 * Any field may be absent, so each reader below needs a fallback or a check that fails without the
 * value.
 */
type Rules = Partial<FrozenCategoryRules>;

const READ_AGAIN = '重新读取当前店铺平台规则';

/**
 * Whether the draft's store and category are settled, and its attributes fit the marketplace's rules. Without a list of
 * stores, nothing is said about the chosen ones.
 */
export function p2Readiness({
  form,
  stores,
  categoryRules,
}: {
  form: DraftForm;
  stores?: StoreRecord[];
  categoryRules?: FrozenCategoryRules | null;
}): ReadinessResult {
  // Blank ids are dropped and repeated ones count once: `['s1', '', 's1']` becomes `['s1']`, which
  // is one store and not several.
  const targets = [...new Set(targetStores(form).filter(Boolean))];
  const rules: Rules | undefined = categoryRules ?? undefined;
  // When two rows have the same name after trimming, the later value replaces the earlier one.
  const values = new Map(
    rowsOf(form.attributes).map(({ name, value }) => [trimmed(name), trimmed(value)] as const),
  );
  const items = [
    ...blockingItems('store', storePoints(targets, stores)),
    ...blockingItems('category', [...categoryPoints(form), ...rulePoints(rules, form, targets)]),
    ...blockingItems('attributes', attributePoints(rules, values)),
  ];
  const warnings = [...(rules?.warnings ?? []), ...missingImportant(rules, values)];
  // Without rules there is no evidence either, and undefined is passed on.
  return readinessOf(items, rules && evidenceOf(rules, form, targets), warnings);
}

function categoryPoints(form: DraftForm): Point[] {
  // A level whose name trims to nothing counts as not chosen.
  const isComplete = categoryNames(form).every(trimmed);
  return [
    ['category_incomplete', 'category_path', !isComplete && '类目没有选到第三级', '选择并保存完整三级类目'],
  ];
}

function rulePoints(rules: Rules | undefined, form: DraftForm, targets: string[]): Point[] {
  // One point is enough here, since the checks below would otherwise report the same absence
  // several times.
  if (!rules)
    return [
      [
        'category_rules_missing',
        'rule_evidence',
        '还没有读取平台的类目规则',
        '请先选好 1 家店铺和类目，再点“读取规则”',
      ],
    ];
  const { store_id, category, platform, captured_at, sources = [], fields = [] } = rules;
  const levels = categoryNames(form).map(trimmed);
  // With two targets this is false even if the rules belong to one of them. The category is
  // compared level by level and in order; a missing one becomes null, which never equals a list.
  const isOfDraft =
    targets.length === 1 &&
    store_id === targets[0] &&
    canonicalJson(category ?? null) === canonicalJson(levels);
  // Any version other than null or undefined will do. Failing that, the time of reading must be a
  // positive number; a missing time becomes NaN and doesn't pass.
  const hasVersion = (rules.rule_version ?? null) !== null || Number(rules.fetched_at) > 0;
  // Where the rules were read is only questioned once they match the draft, so a mismatch hides
  // that point. The last three checks stand alone and can be reported together with either.
  return [
    [
      'category_scope_mismatch',
      'category_path',
      !isOfDraft && '平台规则证据与当前店铺/类目不匹配',
      '重新读取当前店铺当前类目的平台规则',
    ],
    [
      'category_rules_not_from_platform',
      'rule_evidence',
      isOfDraft && platform !== true && '类目规则不是从平台读取的',
      '在已核验店铺编辑页重新读取平台规则',
    ],
    ['category_rules_stale', 'rule_evidence', !isCurrent(rules) && '平台规则已过期或不完整', READ_AGAIN],
    [
      'category_rules_incomplete',
      'rule_evidence',
      !(captured_at && sources.length > 0 && fields.length > 0) && '平台规则证据缺少来源、抓取时间或字段快照',
      READ_AGAIN,
    ],
    [
      'rule_fetched_at_missing',
      'rule_evidence',
      !hasVersion && '平台规则没有版本号，也缺少读取时间',
      READ_AGAIN,
    ],
  ];
}

/** Rules count for a day or so, and only when they were read from the store's own page. */
function isCurrent(rules: Rules): boolean {
  // `expires_at` is in seconds and `Date.now()` in milliseconds: 1,700,000,000 is compared as
  // 1,700,000,000,000. A missing time gives NaN, the comparison is false, and the rules count as
  // expired.
  return (
    Boolean(rules.category_id && rules.rules_hash) &&
    rules.category_identity_source === 'internal_catalog' &&
    rules.source === 'store_browser' &&
    rules.cache_schema_version === 1 &&
    Number(rules.expires_at) * 1000 > Date.now()
  );
}

/** Which rules the answer rests on. They were digested when they were read. */
function evidenceOf(rules: Rules, form: DraftForm, [store = '']: string[]): PlatformEvidence {
  // Gaps are filled from the draft, so the store and category named here aren't proof that the
  // rules had them. An empty `store_id` or `rules_hash` is replaced too, as `||` is used for
  // those.
  const category = rules.category ?? categoryNames(form);
  return {
    source: rules.sources ?? [],
    source_kind: rules.source ?? '',
    platform: rules.platform === true,
    store_id: rules.store_id || store,
    category,
    category_name: category.at(-1) ?? '',
    category_path: category,
    category_id: rules.category_id ?? null,
    rule_version: rules.rule_version ?? null,
    captured_at: rules.captured_at ?? '',
    fetched_at: rules.fetched_at ?? null,
    page_url: rules.page_url ?? '',
    goods_id: rules.goods_id ?? '',
    fields_hash: rules.hash,
    rule_hash: rules.rules_hash || rules.hash,
  };
}
