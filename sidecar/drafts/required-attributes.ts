import type { AttributeDefinition } from '../../contract/listings/category-rules.ts';
import type { Store } from '../stores.ts';

/** The attributes that the marketplace asks for in every category. */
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

/** The column of the store table with the attributes that a store requires in addition, separated by "、". */
const STORE_ATTRIBUTES = '必填属性';

/** The attributes that a product needs in a store: those of the marketplace, and those that the store requires. */
export function attributeFields(store: Store | undefined): AttributeDefinition[] {
  const required = new Set(
    String(store?.fields[STORE_ATTRIBUTES] ?? '')
      .split('、')
      .map(name => name.trim())
      .filter(Boolean),
  );
  const fields = CATEGORY_FIELDS.map(field => {
    return required.delete(field.name) ? { ...field, required: true } : field;
  });
  return [...fields, ...[...required].map(name => textField(name, { required: true }))];
}

/** An optional attribute that takes any text. `more` changes that. */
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
