import type { SkuTableItem } from './item.ts';
import { type RowActions, SkuCells } from './row-cells.tsx';
import type { RowGroup } from './row-groups.ts';
import type { SkuRow } from './row-values.ts';

interface Props {
  item: SkuTableItem;
  rows: SkuRow[];
  groups: RowGroup[];
  spec1: string;
  spec2: string;
  editable: boolean;
  /** The seller's own prices count. */
  ownPrices: boolean;
  canPick: boolean;
  imagePlanOnly: boolean;
  selected: readonly string[];
  select(ids: string[]): void;
  actions: RowActions;
}

/** A plain HTML table, because the kit's table is slow with a hundred rows of fields. */
export function SkuTable({ item, rows, groups, selected, select, editable, actions, ...props }: Props) {
  const rowsById = new Map(rows.map(row => [row.id, row]));
  const planned = rows.some(row => row.planned);
  const ticked = new Set(selected);
  const all = rows.length > 0 && rows.every(({ id }) => ticked.has(id));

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
                  if (box) box.indeterminate = !all && rows.some(({ id }) => ticked.has(id));
                }}
                disabled={!editable}
                onChange={() => select(all ? [] : rows.map(({ id }) => id))}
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
                <th className="sku-depicted">照片里几个</th>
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
              const row = rowsById.get(id);
              if (!row) return null;
              return (
                <tr key={id} id={`builder-edit-sku-${id}`} data-sku-id={id}>
                  <td className="sku-tick" title={row.issues || undefined}>
                    <input
                      type="checkbox"
                      aria-label={`选择第${row.number}个SKU`}
                      data-sku-id={id}
                      checked={ticked.has(id)}
                      disabled={!editable}
                      onChange={() =>
                        select(ticked.has(id) ? selected.filter(other => other !== id) : [...selected, id])
                      }
                    />
                    <span className="sku-number" data-marked={row.issues !== '' || undefined}>
                      {row.number}
                    </span>
                  </td>
                  <SkuCells
                    item={item}
                    row={row}
                    span={place === 0 ? group.length : 0}
                    asset={item.assets.find(({ id, category }) => id === row.image && category !== 'unused')}
                    editable={editable}
                    ownPrices={props.ownPrices}
                    hasSpec1={props.spec1 !== ''}
                    hasSpec2={props.spec2 !== ''}
                    canPick={props.canPick}
                    imagePlanOnly={props.imagePlanOnly}
                    last={rows.length === 1}
                    actions={actions}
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
