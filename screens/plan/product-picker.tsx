import { Select } from 'antd';
import type { JobView } from '../../contract/products/listing-jobs.ts';
import { productName } from './products.ts';

interface Props {
  /** Undefined until they have been read. */
  products?: JobView[];
  /** Why they couldn't be read the last time. */
  failure?: string;
  selected: string;
  select(id: string): void;
}

/** Chooses the product whose plan is open. */
export function ProductPicker({ products, failure, selected, select }: Props) {
  const options = productOptions(products ?? []);
  return (
    <Select
      className="plan-products"
      aria-label="选择商品方案"
      placeholder="选择已有商品方案"
      notFoundContent={products ? '没有找到，换个词试试' : failure ? `没能读到商品：${failure}` : '正在读取…'}
      showSearch={{ optionFilterProp: 'label' }}
      popupMatchSelectWidth={420}
      options={options}
      value={options.some(({ value }) => value === selected) ? selected : undefined}
      onChange={select}
    />
  );
}

/** Products with the same name have their code beside it. */
export function productOptions(products: JobView[]): { value: string; label: string; title: string }[] {
  const byName = Map.groupBy(products, productName);
  return products.map(product => {
    const name = productName(product);
    const isOnly = byName.get(name)?.length === 1;
    const label = isOnly || !product.code ? name : `${name} · ${product.code}`;
    return { value: product.id, label, title: label };
  });
}
