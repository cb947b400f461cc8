/*
 * Lists the products with their image counts and lets the seller tick them. The table keeps no
 * ticks itself: the page passes in the ticked products, and a change goes back as codes, which the
 * page matches with the list again.
 */
import { Table, type TableColumnType } from 'antd';
import type { ProductMaterials } from '../../contract/materials.ts';

interface Props {
  products: readonly ProductMaterials[];
  selected: ProductMaterials[];
  /**
   * Gets the codes of all ticked products, not just the one that was clicked.
   */
  select(codes: string[]): void;
}

const COUNT = { width: 90, align: 'end' } as const;

const COLUMNS: TableColumnType<ProductMaterials>[] = [
  {
    title: '商品编码',
    ellipsis: true,
    // Long names are cut off in the column, so the full name is in the tooltip.
    render: (_, { product_code, name }) => (
      <span title={name}>
        <strong>{product_code}</strong> {name}
      </span>
    ),
  },
  { title: '主图', dataIndex: 'main_count', ...COUNT },
  { title: '详情图', dataIndex: 'detail_count', ...COUNT },
  { title: 'SKU图', dataIndex: 'sku_count', ...COUNT },
  { title: '资质图', dataIndex: 'qualification_count', ...COUNT },
  { title: '合计', render: (_, { total }) => <strong>{total}</strong>, ...COUNT },
];

/** The products with the numbers of their images. */
export function ProductTable({ products, selected, select }: Props) {
  return (
    <Table<ProductMaterials>
      className="materials-products"
      size="small"
      rowKey="product_code"
      tableLayout="fixed"
      pagination={{ pageSize: 50, hideOnSinglePage: true, showSizeChanger: false }}
      columns={COLUMNS}
      dataSource={products}
      rowSelection={{
        columnWidth: 36,
        selectedRowKeys: selected.map(({ product_code }) => product_code),
        // antd's keys may also be numbers, but the page compares the codes as strings.
        onChange: codes => select(codes.map(String)),
        getCheckboxProps: ({ product_code }) => ({
          'aria-label': `选择${product_code}`,
          // It stays ticked.
          disabled: products.length === 1,
        }),
      }}
    />
  );
}
