import type { StoreRecord } from '../../../contract/stores.ts';
import { useOpenPlanPart } from '../open-plan-context.ts';
import { Activity } from './activity.tsx';
import { Products } from './products.tsx';
import './form.css';

interface Props {
  /** Undefined until they were read. */
  stores?: readonly StoreRecord[];
  /** Opens the choice of products. */
  chooseProducts(): void;
  /** Opens the choice of a product's SKUs. The key is that of its item. */
  chooseSkus(itemKey: string): void;
}

/** The kind of activity, its fields, and its products with their discounts. */
export function PlanForm({ stores, ...choices }: Props) {
  const form = useOpenPlanPart(({ form }) => form);
  if (!form) return null;
  return (
    <div className="activity-form">
      <Activity form={form} />
      <Products {...{ form, stores }} {...choices} />
    </div>
  );
}
