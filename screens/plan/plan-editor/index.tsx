import { Drawer } from 'antd';
import { openProduct } from '../open-product/open-products.ts';

interface Props {
  /** Of the product's job. */
  id: string;
  open: boolean;
  close(): void;
}

/** Everything that can be decided about a product's plan. It reads the product itself, so any page can open it. */
export function PlanEditorDrawer({ id, open, close }: Props) {
  const product = openProduct(id);
  return (
    <Drawer title="方案设置" open={open} onClose={close} size="min(1100px, 94vw)">
      {product.id}
    </Drawer>
  );
}
