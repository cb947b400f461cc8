import type { CheckIssue, IssueTarget } from '../../contract/readiness/index.ts';

const FIELDS = 'input:enabled, textarea:enabled';
/** Without the tick. The one field without a column is the image. */
const SKU_FIELDS = '[data-sku-id]:enabled:not([type=checkbox])';
const MARKED_MS = 1800;

let unmark = () => {};

type Hint = Pick<CheckIssue, 'message' | 'sku_id' | 'attribute'>;

/** Brings the place into view that a hint is about, puts the cursor there and marks it for a moment. */
export function focusBuilderField(key: IssueTarget, hint?: Hint): void {
  const row = skuRow(hint?.sku_id);
  const target = row ?? attributeField(hint?.attribute) ?? anchor(key);
  if (!target) return;

  for (const section of target.querySelectorAll('details')) section.open = true;
  for (let section = target.closest('details'); section; section = outerSection(section)) section.open = true;

  showBelowNotices(target);
  mark(target);

  const field = (row && skuField(row, hint?.message)) ?? target.querySelector<HTMLElement>(FIELDS);
  if (!field) target.tabIndex = -1;
  (field ?? target).focus({ preventScroll: true });
}

function showBelowNotices(target: HTMLElement): void {
  const notices = document.querySelector<HTMLElement>('.builder-failures')?.offsetHeight ?? 0;
  target.style.scrollMarginTop = `${notices + 56}px`;
  const low = target.offsetHeight < innerHeight / 2;
  target.scrollIntoView({ block: low ? 'center' : 'start' });
}

function skuRow(id?: string): HTMLElement | null {
  return id ? anchor(`sku-${id}`) : null;
}

/** The field that the message names, else the row's first. */
function skuField(row: HTMLElement, message = ''): HTMLElement | undefined {
  const fields = [...row.querySelectorAll<HTMLElement>(SKU_FIELDS)];
  const problem = message.slice(message.indexOf('：'));
  return fields.find(({ dataset }) => problem.includes(dataset.column ?? '图片')) ?? fields[0];
}

function attributeField(name?: string): HTMLElement | undefined {
  if (!name) return;
  const fields = document.querySelectorAll<HTMLElement>('[data-attribute-name]');
  return [...fields].find(field => field.dataset.attributeName === name);
}

function anchor(key: string): HTMLElement | null {
  return document.getElementById(`builder-edit-${key}`);
}

function outerSection(section: Element): HTMLDetailsElement | null {
  return section.parentElement?.closest('details') ?? null;
}

function mark(target: HTMLElement): void {
  unmark();
  target.dataset.located = '';
  const timer = setTimeout(() => unmark(), MARKED_MS);
  unmark = () => {
    clearTimeout(timer);
    delete target.dataset.located;
  };
}
