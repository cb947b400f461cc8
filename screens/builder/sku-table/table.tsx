import type { SkuTableItem } from './item.ts';
import { SkuCells, type SkuWork } from './row.tsx';
import type { RowGroup } from './row-groups.ts';
import type { SkuLine } from './rows.ts';

interface Props {
  item: SkuTableItem;
  lines: SkuLine[];
  groups: RowGroup[];
  spec1: string;
  spec2: string;
  editable: boolean;
  canPick: boolean;
  imagePlanOnly: boolean;
  selected: readonly string[];
  select(ids: string[]): void;
  work: SkuWork;
}

/** A table of the browser's own: a hundred rows of the kit's would be slow to show and to change. */
export function SkuTable({ item, lines, groups, selected, select, editable, work, ...props }: Props) {
  const rows = new Map(lines.map(line => [line.id, line]));
  const planned = lines.some(line => line.planned);
  const ticked = new Set(selected);
  const all = lines.length > 0 && lines.every(({ id }) => ticked.has(id));

  return (
    <div className="sku-scroll">
      <table className={planned ? 'sku-table sku-table-planned' : 'sku-table'}>
        <thead>
          <tr>
            <th className="sku-tick">
              <input
                type="checkbox"
                aria-label="选择全部规格"
                checked={all}
                ref={box => {
                  if (box) box.indeterminate = !all && lines.some(({ id }) => ticked.has(id));
                }}
                disabled={!editable}
                onChange={() => select(all ? [] : lines.map(({ id }) => id))}
              />
            </th>
            <th className="sku-first">
              <ColumnTitle title="规格一" name={props.spec1} />
            </th>
            <th className="sku-second">
              <ColumnTitle title="规格二" name={props.spec2} />
            </th>
            <th className="sku-price">价格（元）</th>
            <th className="sku-stock">库存</th>
            {planned && (
              <>
                <th className="sku-source">来源规格</th>
                <th className="sku-quantity">销售数量</th>
                <th className="sku-depicted">图片数量</th>
              </>
            )}
            <th className="sku-image">SKU图</th>
            <th className="sku-code">SKU编码</th>
            <th className="sku-action">操作</th>
          </tr>
        </thead>
        <tbody>
          {groups.flatMap(group =>
            group.map((id, place) => {
              const line = rows.get(id);
              if (!line) return null;
              return (
                <tr key={id} id={`builder-edit-sku-${id}`} data-sku-id={id}>
                  <td className="sku-tick" title={line.issues || undefined}>
                    <input
                      type="checkbox"
                      aria-label={`选择-${id}`}
                      data-sku-id={id}
                      checked={ticked.has(id)}
                      disabled={!editable}
                      onChange={() =>
                        select(ticked.has(id) ? selected.filter(other => other !== id) : [...selected, id])
                      }
                    />
                    {line.issues && <span className="sku-issue" role="img" aria-label={line.issues} />}
                  </td>
                  <SkuCells
                    item={item}
                    line={line}
                    span={place === 0 ? group.length : 0}
                    asset={item.assets.find(({ id, category }) => id === line.image && category !== 'unused')}
                    editable={editable}
                    hasSpec1={props.spec1 !== ''}
                    hasSpec2={props.spec2 !== ''}
                    canPick={props.canPick}
                    imagePlanOnly={props.imagePlanOnly}
                    last={lines.length === 1}
                    work={work}
                  />
                </tr>
              );
            }),
          )}
        </tbody>
      </table>
    </div>
  );
}

function ColumnTitle({ title, name }: { title: string; name: string }) {
  return (
    <>
      {title}
      <span className="sku-placeholder"> {name || '未选名称'}</span>
    </>
  );
}
