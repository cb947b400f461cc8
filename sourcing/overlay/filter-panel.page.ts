/*
 * Builds the filter controls of the search page and keeps the filters that hold at the moment.
 * Events of the fields bubble to the panel, where `apply` reads all controls into a new `filters`
 * object and then calls `onChange`. The caller reads that object through `filters()` and reports
 * the limit back through `showLimit`.
 */
import type { Filters } from './in-page.ts';

interface FilterPanel {
  /** As they hold now. What is being typed doesn't yet. */
  filters(): Filters;
  /** How many offers can be ticked, and how many more are. Null while there is room for others. */
  showLimit(limit: { most: number; excess: number } | null): void;
}

export default function filterPanel(
  panel: HTMLElement,
  first: Filters,
  { onChange, onSelectAll }: { onChange(): void; onSelectAll(): void },
): FilterPanel {
  /** Half a number would already untick offers. */
  const TYPING_MS = 700;

  // Until the first `apply`, the filters are those handed in. Building the panel doesn't call
  // `onChange`.
  let filters = first;
  const dropship = document.createElement('input');
  dropship.type = 'checkbox';
  dropship.dataset.filter = 'dropship';
  dropship.checked = first.onlyDropship;
  const caption = document.createElement('label');
  caption.className = 'choice';
  caption.append(dropship, '一件代发');
  panel.append(caption);

  function addNumber(name: string, placeholder: string, unit: string, least: number, value: number | null) {
    const field = document.createElement('input');
    field.type = 'number';
    field.className = 'number';
    field.min = String(least);
    // With the default step of 1, a price such as 15.5 would be invalid, and `bound` would make it
    // null.
    field.step = 'any';
    field.dataset.filter = name;
    field.placeholder = placeholder;
    field.ariaLabel = placeholder;
    field.value = value === null ? '' : String(value);
    const frame = document.createElement('div');
    frame.className = 'bound';
    const suffix = document.createElement('span');
    suffix.className = 'unit';
    suffix.textContent = unit;
    frame.append(field, suffix);
    panel.append(frame);
    return field;
  }
  const min = addNumber('min', '最低估算售价', '元以上', 0, first.minPrice);
  const max = addNumber('max', '最高估算售价', '元以内', 0, first.maxPrice);
  const shipping = addNumber('shipping', '发货时效(小时)', '小时内', 1, first.shippingHours);

  const all = document.createElement('button');
  all.type = 'button';
  all.className = 'all';
  all.dataset.batch = 'all';
  all.textContent = '全选匹配商品';
  all.addEventListener('click', onSelectAll);
  const limit = document.createElement('p');
  limit.className = 'limit';
  limit.role = 'status';
  panel.append(all, limit);

  /** Null for an empty field, and for one that is marked as wrong. */
  const bound = (field: HTMLInputElement) =>
    field.value !== '' && field.validity.valid ? field.valueAsNumber : null;

  let typing = 0;
  function apply(): void {
    // A change event can come while the timer of the last input still runs. Without this, the same
    // values would be applied twice.
    clearTimeout(typing);
    filters = {
      onlyDropship: dropship.checked,
      minPrice: bound(min),
      maxPrice: bound(max),
      shippingHours: bound(shipping),
    };
    onChange();
  }
  // Each key starts the wait again: when 16 is typed quickly, 1 alone is never applied.
  panel.addEventListener('input', () => {
    clearTimeout(typing);
    typing = setTimeout(apply, TYPING_MS);
  });
  // Leaving a field or ticking the box applies at once, without the wait.
  panel.addEventListener('change', apply);

  return {
    filters: () => filters,
    showLimit(reached) {
      // With `most` 20 and `excess` 1 the line asks to untick one offer. With `excess` 0 it names
      // the limit alone.
      const rest = reached?.excess ? `，请取消 ${reached.excess} 款` : '';
      limit.textContent = reached ? `一次最多采集 ${reached.most} 款${rest}` : '';
    },
  };
}
