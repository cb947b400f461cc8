import type { CheckIssue, IssueTarget } from '../../contract/readiness/index.ts';

const FIELDS = ':is(input, textarea):enabled:not([data-sku-id])';
/** The fields of a SKU's row, without its checkbox. */
const SKU_FIELDS = '[data-column]';

/** What settles a hint that no field can settle: the first button whose words fit. */
const BUTTONS: Partial<Record<IssueTarget, [words: RegExp, label: string][]>> = {
  materials: [
    [/详情图/, '添加详情图'],
    [/SKU图/, '添加SKU图'],
    [/停用/, '预览已停用'],
    [/^/, '添加主图'],
  ],
  category: [[/仍待检查$/, '读取平台类目与属性']],
  sku: [[/^SKU：/, '添加规格']],
  formal: [[/^/, '检查填写']],
};

type Hint = Pick<CheckIssue, 'message' | 'sku_id' | 'attribute'>;

/** Scrolls to the field or the button that settles a hint, focuses it and marks its place. */
export function focusBuilderField(key: IssueTarget, hint: Hint = { message: '' }): void {
  const places = [skuRow(hint.sku_id), attributeCell(hint), targetField(key, hint), anchor(key)].filter(
    place => place !== null,
  );
  // The value fields of a SKU are disabled until the specs have names. Then the place above the table is used.
  const target = addButton(hint) ?? places.find(place => fieldIn(place, hint)) ?? places[0];
  if (!target) return;

  for (const section of target.querySelectorAll('details')) section.open = true;
  for (let section = target.closest('details'); section; section = outerSection(section)) section.open = true;

  bringIntoView(target);
  mark(target);

  // A part of the page that is still empty has only the button for its first row.
  const first = target.querySelector<HTMLElement>('[data-ui-role=add]:enabled');
  const field = buttonIn(target, key, hint) ?? fieldIn(target, hint) ?? first;
  if (!field && target.tabIndex < 0) target.tabIndex = -1;
  (field ?? target).focus({ preventScroll: true });
}

/** Leads to the list of what is still open, and to its first entry. */
export function focusHints(): void {
  const hints = document.querySelector<HTMLElement>('.readiness-hints');
  if (!hints) return;
  bringIntoView(hints);
  mark(hints);
  hints.querySelector('button')?.focus({ preventScroll: true });
}

function bringIntoView(target: HTMLElement): void {
  // It is always in sight, and the page would scroll in vain.
  if (target.closest('.page-foot')) return;
  const low = target.offsetHeight < innerHeight / 2;
  target.scrollIntoView({ block: low ? 'center' : 'start' });
}

function skuRow(id?: string): HTMLElement | null {
  return id ? anchor(`sku-${id}`) : null;
}

/** The stores, or the day. They need not stand beside each other. */
function targetField(key: IssueTarget, { message }: Hint): HTMLElement | null {
  if (key !== 'target') return null;
  const field = document.getElementById(message.includes('日期') ? 'builder-date' : 'builder-stores');
  return field?.closest<HTMLElement>('[role=group], .ant-select, .date-field') ?? null;
}

function attributeCell({ attribute, message }: Hint): HTMLElement | null {
  const cells = document.querySelectorAll<HTMLElement>('[data-attribute-name]');
  // A category has no name either.
  const isUnnamed = !attribute && /属性.*名称/.test(message);
  const isMeant = (name = '') =>
    name === '' ? isUnnamed : name === attribute || message.includes(`属性“${name}”`);
  return [...cells].find(({ dataset }) => isMeant(dataset.attributeName)) ?? null;
}

/** The button for a new attribute, or the one that unfolds it, when the hint is about one that has no field yet. */
function addButton(hint: Hint): HTMLElement | null {
  if (!hint.message.startsWith('属性“') || attributeCell(hint)) return null;
  const button = document.querySelector<HTMLElement>('.attribute-tools [data-ui-role=add]');
  return button ?? document.querySelector('.attribute-more button');
}

function buttonIn(place: HTMLElement, key: IssueTarget, { message }: Hint): HTMLElement | undefined {
  const [, label] = BUTTONS[key]?.find(([words]) => words.test(message)) ?? [];
  const buttons = [...place.querySelectorAll<HTMLElement>('button:enabled')];
  return buttons.find(button => (button.dataset.actionLabel ?? button.getAttribute('aria-label')) === label);
}

/** The field that the message names, or else the first one. Nothing when it is disabled. */
function fieldIn(place: HTMLElement, { message }: Hint): HTMLElement | undefined {
  const isSku = place.dataset.skuId !== undefined;
  // The message begins with the SKU's own values, which could contain the name of a field.
  const words = isSku ? message.slice(message.indexOf('：')) : message;
  const fields = [...place.querySelectorAll<HTMLElement>(isSku ? SKU_FIELDS : FIELDS)];
  const named = fields.find(field => {
    const name = field.dataset.column ?? field.getAttribute('aria-label');
    return name && words.includes(name);
  });
  const field = named ?? fields[0];
  return field?.matches(':enabled') ? field : undefined;
}

function anchor(key: string): HTMLElement | null {
  return document.getElementById(`builder-edit-${key}`);
}

function outerSection(section: Element): HTMLDetailsElement | null {
  return section.parentElement?.closest('details') ?? null;
}

/** Until the seller goes on: after a click, a tick box doesn't show that it has the focus. */
function mark(target: HTMLElement): void {
  unmark();
  target.dataset.located = '';
  for (const event of ['pointerdown', 'keydown'])
    document.addEventListener(event, unmark, { capture: true, once: true });
}

function unmark(): void {
  for (const place of document.querySelectorAll<HTMLElement>('[data-located]')) delete place.dataset.located;
}
