/*
 * Compares attribute values with a category's field rules. `attributePoints` gives three entries
 * for each named field, with a message where the check fails and a falsy value where it doesn't.
 * `missingImportant` gives plain suggestions instead.
 */
import type { FrozenCategoryRules } from '../../../contract/products/preparation.ts';
import { trimmed } from '../../../contract/readiness/draft-parts.ts';
import type { Point } from './blocking-items.ts';

type Rules = Partial<Pick<FrozenCategoryRules, 'fields'>>;

/** Where the values of the attributes, by their names, don't fit the marketplace's rules. */
export function attributePoints({ fields = [] }: Rules = {}, values: ReadonlyMap<string, string>): Point[] {
  // Names are trimmed before the lookup, so the keys of `values` have to be trimmed as well.
  return fields.flatMap((field): Point[] => {
    const name = trimmed(field.name);
    if (!name) return [];
    const { required, important, options = [], options_complete, free, multiple } = field;
    const value = values.get(name);
    // A mark of `false` is a real answer. Only a mark that isn't a boolean counts as missing.
    const isMarked = typeof required === 'boolean' && typeof important === 'boolean';
    // A value can be ruled out only by a complete list for a single choice without free text. With
    // the complete options `棉` and `麻`, `丝` fails, but it passes if `free` is set.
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
        '请改选平台的选项',
      ],
    ];
  });
}

/** A plan can be carried out without these. */
export function missingImportant({ fields = [] }: Rules = {}, values: ReadonlyMap<string, string>): string[] {
  // Required fields are left out, since `attributePoints` already reports them when they are
  // empty.
  return fields
    .filter(({ name, required, important }) => important && !required && !values.get(trimmed(name)))
    .map(({ name }) => `建议填写重要属性：${name}`);
}
