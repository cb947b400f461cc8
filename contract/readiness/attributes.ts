/*
 * Judges the category and attributes of a draft in two steps. builderFieldIssues compares the form
 * with the marketplace's rules and the source product; judgeCategory then takes that result, adds
 * levels and rows left empty, and weighs in the formal check. Nothing is stored or changed here.
 * Parts of the form are read through rowsOf, textsOf and trimmed, so a missing part counts as
 * empty.
 */
import type { AttributeDefinition } from '../listings/category-rules.ts';
import { categoryNames, type Draft, type DraftForm } from '../listings/drafts.ts';
import { rowsOf, textsOf, trimmed } from './draft-parts.ts';
import type { AttributeState, CheckIssue, IssueKind } from './index.ts';
import type { Judgement } from './judgement.ts';

type Schema = AttributeState['schema'];

export interface FieldIssues {
  issues: CheckIssue[];
  status: 'ready' | 'warning' | 'blocked';
}

/** The formal check uses the same text, so that the list of hints shows it only once. */
export const ATTRIBUTE_MISSING = '必填，没有填写';

/**
 * With no fields, no attribute is judged as missing or outside its options, but repeated names and
 * a differing category are still found. As no platform is named either, the status can't get
 * better than 'warning'.
 */
export const NO_SCHEMA: Schema = { fields: [], sources: [], warnings: [] };

/** Judges category and attributes, also those of a product that has no draft yet. */
export function builderFieldIssues(
  item: Pick<Draft, 'form' | 'source_category'>,
  schema: Schema = NO_SCHEMA,
): FieldIssues {
  const issues = [...categoryIssues(item, schema), ...attributeIssues(item.form, schema)];
  // The worst kind decides. Reminders alone don't hold a draft back, so they fall through to the
  // last line.
  if (issues.some(({ kind }) => kind === '缺失')) return { issues, status: 'blocked' };
  if (issues.some(({ kind }) => kind !== '提醒')) return { issues, status: 'warning' };
  return { issues, status: schema.platform ? 'ready' : 'warning' };
}

/** Without the marketplace's own rules, category and attributes are ready only once the check has passed. */
export function judgeCategory(
  form: DraftForm,
  { issues, status }: FieldIssues,
  definitions: AttributeDefinition[],
  isPassed: boolean,
): Judgement {
  // A passed check makes up for absent platform rules, but not for a 冲突 or 预警 among the issues.
  // With no issues at all, every() is true.
  const isReady = status === 'ready' || (isPassed && issues.every(({ kind }) => kind === '提醒'));
  const found = missingCategories(form);
  // Those that the marketplace asks for may be empty, unless an issue says otherwise.
  const known = new Set(definitions.map(({ name }) => trimmed(name)));
  // A row without a name is always unfilled. One with a name but no value is unfilled only if the
  // rules don't define that name.
  const unfilled = rowsOf(form.attributes).find(
    ({ name, value }) => !trimmed(name) || !(trimmed(value) || known.has(trimmed(name))),
  );
  if (unfilled) found.push({ ...issue('缺失', '有属性还没有填名称或内容'), attribute: unfilled.name ?? '' });
  else if (!isReady) found.push(issue('建议', '平台属性与店铺类目仍待检查'));
  // The hints leave out the field issues, because builderCheckHints takes those from
  // attributeIssues itself. A missing level blocks the section even after a passed check.
  return {
    status: found.some(({ kind }) => kind === '缺失') ? 'blocked' : isReady ? 'ready' : status,
    issues: [...found, ...issues].map(({ message }) => message),
    hints: found,
  };
}

/** The levels that nobody has chosen yet. */
export function missingCategories(form: DraftForm): CheckIssue[] {
  // The third level is asked for only once the second is chosen, so an empty form gets two issues,
  // not three.
  const [first, second, third] = categoryNames(form).map(name => trimmed(name) !== '');
  const found: CheckIssue[] = [];
  if (!first) found.push(issue('缺失', '缺少一级类目'));
  if (!second) found.push(issue('缺失', '缺少二级类目'));
  else if (!third) found.push(issue('缺失', '还没有选择三级类目'));
  return found;
}

function categoryIssues(
  { form, source_category }: Pick<Draft, 'form' | 'source_category'>,
  { skip_source_check, source_confirmed }: Schema,
): CheckIssue[] {
  const levels = categoryNames(form).map(trimmed);
  // Compares just the levels that the given list names: a source with two levels accepts whatever
  // third level the draft has.
  const differs = (names: string[]) => names.some((name, level) => name !== levels[level]);
  // The seller's confirmation silences the recommendations too, whereas skip_source_check only
  // affects the comparison with the source below.
  if (source_confirmed) return [];
  const source = textsOf(source_category?.names);
  if (source.length > 0) {
    if (skip_source_check || !differs(source)) return [];
    const chosen = path(levels.filter(Boolean)) || '未选择';
    return [issue('预警', `类目与来源商品不一致：现在是“${chosen}”，来源商品是“${path(source)}”`)];
  }
  return rowsOf(source_category?.recommendations).flatMap(({ names, reason }) => {
    const recommended = textsOf(names);
    if (!differs(recommended)) return [];
    return issue('预警', `类目与推荐不一致：推荐“${path(recommended)}”，${reason || '请核对'}`);
  });
}

function attributeIssues({ attributes }: DraftForm, schema: Schema): CheckIssue[] {
  // Names are trimmed before grouping, so "材质" and "材质 " count as the same attribute.
  const rows = Map.groupBy(rowsOf(attributes), ({ name }) => trimmed(name));
  // Each row of a repeated name gets its own issue with the same message, which the list of hints
  // merges. A single row without a name isn't reported here but by judgeCategory.
  const repeated = rowsOf(attributes).flatMap(({ name = '' }) => {
    const key = trimmed(name);
    if (rows.get(key)?.length === 1) return [];
    return issue('冲突', key ? `属性重复：${key}` : '有多个属性没有名称', name);
  });
  const judged = schema.fields.flatMap(definition => {
    // Of repeated rows, the first one's value is judged.
    const value = trimmed(rows.get(trimmed(definition.name))?.[0]?.value);
    return value ? valueIssues(definition, value, schema) : emptyIssues(definition, schema);
  });
  return [...repeated, ...judged];
}

function emptyIssues({ name, required, important }: AttributeDefinition, schema: Schema): CheckIssue[] {
  // builderCheckHints looks for an error of the check that starts with this message. If the
  // wordings drift apart, the same gap is listed twice.
  if (required) return [issue('缺失', `属性“${name}”：${ATTRIBUTE_MISSING}`, name)];
  if (schema.platform_rules && important) return [issue('提醒', `建议填写重要属性：${name}`, name)];
  return [];
}

function valueIssues(definition: AttributeDefinition, value: string, { sources }: Schema): CheckIssue[] {
  const { name, options } = definition;
  // The value must equal an option exactly, since it was trimmed but the options weren't. A
  // mismatch is a 预警, so it doesn't block.
  if (!takesOnlyOptions(definition) || options.includes(value)) return [];
  const choice = `可选：${options.join('、')}；来源：${sources.join('、')}`;
  return [issue('预警', `属性不在平台选项中：${name} 当前值：${value}，${choice}`, name)];
}

/** Whether any other value is refused. */
export function takesOnlyOptions(definition: AttributeDefinition): boolean {
  const { options, options_complete, free, multiple } = definition;
  // Without the last condition, an empty list of options would refuse every value.
  return options_complete && !free && !multiple && options.length > 0;
}

function issue(kind: IssueKind, message: string, attribute = ''): CheckIssue {
  return { kind, target: 'category', message, attribute };
}

function path(names: string[]): string {
  return names.join(' > ');
}
