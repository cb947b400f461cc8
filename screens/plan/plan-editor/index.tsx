import { Drawer } from 'antd';
import { useEffect, useState } from 'react';
import { FailedState, LoadingState } from '../../kit/page/index.ts';
import type { OpenProduct } from '../open-product/index.ts';
import { openProduct, useProduct } from '../open-product/open-products.ts';
import { productName } from '../product-picker.tsx';
import { ImageRecipes } from './image-recipes/index.tsx';
import { SkuSpecificationPlan } from './sku-plan/index.tsx';
import { StoreVisualStyleCard } from './store-style/index.tsx';
import './plan-editor.css';

interface Props {
  /** Of the product's job. */
  id: string;
  open: boolean;
  close(): void;
}

/** Everything that can be decided about a product's plan. It reads the product itself, so any page can open it. */
export function PlanEditorDrawer({ id, open, close }: Props) {
  const product = openProduct(id);
  const { job } = useProduct(product);
  return (
    <Drawer
      title={job ? productName(job) : '方案设置'}
      open={open}
      onClose={close}
      size="min(1100px, 94vw)"
      destroyOnHidden
    >
      <PlanEditor product={product} />
    </Drawer>
  );
}

const PARTS = {
  images: { label: '图片规划', Part: ImageRecipes },
  sku: { label: 'SKU规格', Part: SkuSpecificationPlan },
  style: { label: '店铺视觉', Part: StoreVisualStyleCard },
};

function PlanEditor({ product }: { product: OpenProduct }) {
  const { job, readFailure } = useProduct(product);
  const [chosen, choose] = useState<keyof typeof PARTS>('images');
  useEffect(() => void product.read(), [product]);
  if (!job)
    return readFailure ? (
      <FailedState title="商品资料没有读取成功" reason={readFailure} retry={product.read} />
    ) : (
      <LoadingState text="正在读取商品资料…" />
    );
  const { Part } = PARTS[chosen];
  return (
    <div className="plan-editor">
      <nav aria-label="方案设置">
        {Object.entries(PARTS).map(([key, { label }]) => (
          <button
            key={key}
            type="button"
            aria-current={key === chosen}
            onClick={() => choose(key as keyof typeof PARTS)}
          >
            {label}
          </button>
        ))}
      </nav>
      <div className="page">
        <Part product={product} />
      </div>
    </div>
  );
}
