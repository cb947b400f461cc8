import { Checkbox } from 'antd';
import type { DraftSku } from '../../../contract/listings/drafts.ts';
import { skuLabel } from '../../../contract/skus/shown-name.ts';

interface Props {
  /** The SKUs that still lack a photo. */
  skus: DraftSku[];
  /** The ids of those that get the next photo. */
  marked: string[];
  mark(ids: string[]): void;
}

/** Which of several SKUs a photo shows. Those that differ only in their second value, mostly the size, go together. */
export function SkuGroups({ skus, marked, mark }: Props) {
  const groups = groupsOf(skus);
  const all = skus.map(({ id }) => id);
  return (
    <div className="photo-skus">
      <Checkbox
        checked={marked.length === all.length}
        indeterminate={marked.length > 0 && marked.length < all.length}
        onChange={({ target }) => mark(target.checked ? all : [])}
      >
        全部
      </Checkbox>
      {[...groups].map(([name, ids]) => (
        <Checkbox
          key={name}
          checked={ids.every(id => marked.includes(id))}
          onChange={({ target }) =>
            mark(target.checked ? [...marked, ...ids] : marked.filter(id => !ids.includes(id)))
          }
        >
          {name}
        </Checkbox>
      ))}
    </div>
  );
}

function groupsOf(skus: DraftSku[]): Map<string, string[]> {
  const byFirst = Map.groupBy(skus, ({ value1 }) => value1.trim());
  const groups = byFirst.size > 1 ? byFirst : Map.groupBy(skus, skuLabel);
  return new Map([...groups].map(([name, skus]) => [name || skuLabel({}), skus.map(({ id }) => id)]));
}
