/** The fields that a product can lack, in the order in which the page names them. */
const FIELDS = [
  '#basic-name:placeholder-shown',
  '.category-level .ant-select:not(:has(.ant-select-content-has-value)) input:enabled',
  '.attribute-missing input:enabled',
  '.basic-skus [data-column=SKU价格][data-marked]:not([data-advice])',
  '.basic-skus .sku-photo:not(:has(img)) button:enabled',
  '[data-action-label=添加SKU]:enabled',
  '.photo-tile button:enabled',
  '[data-action-label=确认SKU资料]:enabled',
];

/** Leads the seller to the first field that is missing. */
export function showMissing(): void {
  showFirst(FIELDS);
}

/** Leads the seller to the first of these fields that is there. Answers whether there is one. */
export function showFirst(selectors: readonly string[]): boolean {
  const fields = selectors.map(field => document.querySelector<HTMLElement>(field));
  const first = fields.find(field => field !== null);
  first?.scrollIntoView({ block: 'center' });
  first?.focus({ preventScroll: true });
  return first !== undefined;
}
