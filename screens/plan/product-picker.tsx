import { Select } from 'antd';
import type { JobView } from '../../contract/listing-jobs.ts';

interface Props {
  /** Undefined until they have been read. */
  products?: JobView[];
  /** Why they couldn't be read the last time. */
  failure?: string;
  selected: string;
  select(id: string): void;
}

/** What the seller calls a product. */
export function productName({ id, code, form, preparation }: JobView): string {
  return preparation?.name || form?.title || code || id;
}

/** Chooses the product whose plan is open. */
export function ProductPicker({ products, failure, selected, select }: Props) {
  const seen = new Set<string>();
  const repeated = new Set<string>();
  for (const name of (products ?? []).map(productName)) (seen.has(name) ? repeated : seen).add(name);
  const options = (products ?? []).map(product => {
    const name = productName(product);
    // Two products can have the same name.
    const label = repeated.has(name) && product.code ? `${name} · ${product.code}` : name;
    return { value: product.id, label, title: label };
  });
  return (
    <Select
      className="plan-products"
      aria-label="选择商品方案"
      placeholder="选择已有商品方案"
      notFoundContent={
        products ? '没有找到，换个词试试' : failure ? `商品没有读取成功：${failure}` : '正在读取…'
      }
      showSearch={{ optionFilterProp: 'label' }}
      popupMatchSelectWidth={420}
      options={options}
      value={options.some(({ value }) => value === selected) ? selected : undefined}
      onChange={select}
    />
  );
}
