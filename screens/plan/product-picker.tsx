import { Select } from 'antd';
import type { JobView } from '../../contract/jobs.ts';

interface Props {
  products: JobView[];
  selected: string;
  select(id: string): void;
}

/** What the seller calls a product. */
export function productName({ id, code, form, preparation }: JobView): string {
  return preparation?.name || form?.title || code || id;
}

/** Chooses the product whose plan is open. */
export function ProductPicker({ products, selected, select }: Props) {
  const options = products.map(product => {
    const name = productName(product);
    return { value: product.id, label: name, title: name };
  });
  return (
    <Select
      className="plan-products"
      aria-label="选择商品方案"
      placeholder="选择已有商品方案"
      notFoundContent="没有找到，换个词试试"
      showSearch={{ optionFilterProp: 'label' }}
      popupMatchSelectWidth={420}
      options={options}
      value={options.some(({ value }) => value === selected) ? selected : undefined}
      onChange={select}
    />
  );
}
