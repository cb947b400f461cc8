import type { AttributeDefinition } from '../../contract/category-rules.ts';
import type { Store } from '../stores.ts';

/** What the marketplace asks about a product, whatever its category. */
const CATEGORY_FIELDS: AttributeDefinition[] = [
  {
    name: '材质',
    type: 'select',
    required: true,
    important: true,
    options: ['塑料', '金属', '木质', '玻璃', '陶瓷', '布艺', '硅胶', '纸质', '其他'],
    options_complete: true,
    search: false,
    multiple: false,
    free: false,
  },
  textField('适用场景', { important: true, options: ['家用', '办公', '户外'], multiple: true }),
  textField('产地', { search: true }),
];

/** The column of the store table that names what a store demands of every product, separated by "、". */
const DEMANDS = '必填属性';

/** What a store asks about a product: whatever the marketplace asks, and what it demands beyond that. */
export function attributeFields(store: Store | undefined): AttributeDefinition[] {
  const demanded = new Set(
    String(store?.fields[DEMANDS] ?? '')
      .split('、')
      .map(name => name.trim())
      .filter(Boolean),
  );
  const fields = CATEGORY_FIELDS.map(field => {
    return demanded.delete(field.name) ? { ...field, required: true } : field;
  });
  return [...fields, ...[...demanded].map(name => textField(name, { required: true }))];
}

/** Takes any text, unless it is said to be otherwise. */
export function textField(name: string, more: Partial<AttributeDefinition> = {}): AttributeDefinition {
  return {
    name,
    type: 'text',
    required: false,
    important: false,
    options: [],
    options_complete: false,
    search: false,
    multiple: false,
    free: true,
    ...more,
  };
}
