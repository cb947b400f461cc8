import { canonicalJson } from '../../../contract/canonical-json.ts';
import { categoryNames, type DraftForm, targetStores } from '../../../contract/drafts.ts';
import type { ReadinessResult } from '../../../contract/plan-readiness.ts';
import type { FrozenCategoryRules } from '../../../contract/preparation.ts';
import { rowsOf, trimmed } from '../../../contract/readiness/draft-parts.ts';
import { type StoreRecord, storeEnabled, storeField } from '../../../contract/stores.ts';
import { blockingItems, type Point, readinessOf } from './blocking-items.ts';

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
  const targets = [...new Set(targetStores(form).filter(Boolean))];
  const rules: Rules | undefined = categoryRules ?? undefined;
  const values = new Map(
    rowsOf(form.attributes).map(({ name, value }) => [trimmed(name), trimmed(value)] as const),
  );
  const items = [
    ...blockingItems('store', storePoints(targets, stores)),
    ...blockingItems('category', [...categoryPoints(form), ...rulePoints(rules, form, targets)]),
    ...blockingItems('attributes', attributePoints(rules, values)),
  ];
  const warnings = [...(rules?.warnings ?? []), ...missingImportant(rules, values)];
  return readinessOf(items, rules && evidenceOf(rules, form, targets), warnings);
}

function storePoints(targets: string[], stores: StoreRecord[] | undefined): Point[] {
  const known = new Map(stores?.map(store => [store.record_id, store]));
  return [
    ['store_missing', 'store_id', targets.length === 0 && '未选择目标店铺', '选择并保存一个明确的目标店铺'],
    ...(stores ? targets.flatMap(id => storeRecordPoints(id, known.get(id))) : []),
    [
      'multiple_stores',
      'store_ids',
      targets.length > 1 && '当前平台规则证据只覆盖一个店铺，不能推断其他店铺',
      '先只保留一个目标店铺，采用方案后再为其他店铺单独上架',
    ],
  ];
}

function storeRecordPoints(id: string, store: StoreRecord | undefined): Point[] {
  if (!store)
    return [
      ['store_not_found', 'store_id', `店铺配置里没有这个目标店铺：${id}`, '重新加载店铺，再选择目标店铺'],
    ];
  return [
    [
      'store_disabled',
      'store_id',
      !storeEnabled(store) && `目标店铺未启用或启用状态未知：${id}`,
      '启用该店铺并重新加载店铺',
    ],
    [
      'store_identity_missing',
      '店铺后台名称',
      !trimmed(storeField(store, '店铺后台名称')) && `目标店铺缺少后台身份：${id}`,
      '补齐店铺后台名称并重新加载',
    ],
  ];
}

function categoryPoints(form: DraftForm): Point[] {
  const isComplete = categoryNames(form).every(trimmed);
  return [
    ['category_incomplete', 'category_path', !isComplete && '类目没有选到第三级', '选择并保存完整三级类目'],
  ];
}

function rulePoints(rules: Rules | undefined, form: DraftForm, targets: string[]): Point[] {
  if (!rules)
    return [
      [
        'category_rules_missing',
        'rule_evidence',
        '还没有读取平台的类目规则',
        '先选好店铺和类目，再读取平台规则',
      ],
    ];
  const { store_id, category, platform, captured_at, sources = [], fields = [] } = rules;
  const levels = categoryNames(form).map(trimmed);
  const isOfDraft =
    targets.length === 1 &&
    store_id === targets[0] &&
    canonicalJson(category ?? null) === canonicalJson(levels);
  const hasVersion = (rules.rule_version ?? null) !== null || Number(rules.fetched_at) > 0;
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
  return (
    Boolean(rules.category_id && rules.rules_hash) &&
    rules.category_identity_source === 'internal_catalog' &&
    rules.source === 'store_browser' &&
    rules.cache_schema_version === 1 &&
    Number(rules.expires_at) * 1000 > Date.now()
  );
}

function attributePoints({ fields = [] }: Rules = {}, values: ReadonlyMap<string, string>): Point[] {
  return fields.flatMap((field): Point[] => {
    const name = trimmed(field.name);
    if (!name) return [];
    const { required, important, options = [], options_complete, free, multiple } = field;
    const value = values.get(name);
    const isMarked = typeof required === 'boolean' && typeof important === 'boolean';
    const isLimited = options_complete && !free && !multiple && options.length > 0;
    return [
      [
        'attribute_marks_missing',
        name,
        !isMarked && `平台属性缺少真实必填/重要标识：${name}`,
        '重新读取当前平台属性规则',
      ],
      [
        'attribute_required_missing',
        name,
        required && !value && `缺少平台必填属性：${name}`,
        '补充该属性后重新检查',
      ],
      [
        'attribute_option_invalid',
        name,
        value && isLimited && !options.includes(value) && `属性值不在当前平台完整候选中：${name}`,
        '改选平台提供的选项',
      ],
    ];
  });
}

function missingImportant({ fields = [] }: Rules = {}, values: ReadonlyMap<string, string>): string[] {
  return fields
    .filter(({ name, required, important }) => important && !required && !values.get(trimmed(name)))
    .map(({ name }) => `建议填写重要属性：${name}`);
}

/** Which rules the answer rests on. They were digested when they were read. */
function evidenceOf(rules: Rules, form: DraftForm, [store = '']: string[]): Record<string, unknown> {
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
