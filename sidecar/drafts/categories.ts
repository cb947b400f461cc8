/*
 * Describes the attributes asked for in any category, and walks the three-level category tree for
 * pickers that open one level at a time. The attribute list is fixed, while the tree comes from
 * the sidecar.
 */
import type { AttributeDefinition } from '../../contract/category-rules.ts';
import type { Sidecar } from '../sidecar.ts';

/** What the marketplace asks about a product, whatever its category. */
export const ATTRIBUTE_FIELDS: AttributeDefinition[] = [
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
  {
    name: '适用场景',
    type: 'text',
    required: false,
    important: true,
    options: ['家用', '办公', '户外'],
    options_complete: false,
    search: false,
    multiple: true,
    free: true,
  },
  {
    name: '产地',
    type: 'text',
    required: false,
    important: false,
    options: [],
    options_complete: false,
    search: true,
    multiple: false,
    free: true,
  },
];

/** The names of the level below the given ones. */
export function categoryOptions({ parents }: { parents: string[] }, { categories }: Sidecar): string[] {
  // An empty name counts as not chosen: ['家居日用', ''] lists the second level. Unknown names give an
  // empty list instead of an error.
  const [first, second, third] = parents;
  if (!first) return Object.keys(categories.tree);
  const level = categories.tree[first] ?? {};
  if (!second) return Object.keys(level);
  // The third level is a plain list of names, so nothing lies below it.
  return third ? [] : (level[second] ?? []);
}
