import { useOpenPlanPart } from '../open-plan-context.ts';
import { Activity } from './activity.tsx';
import { Products } from './products.tsx';
import './form.css';

interface Props {
  /** Opens the choice of products. */
  chooseProducts(): void;
  /** Opens the choice of a product's SKUs. The key is that of its item. */
  chooseSkus(itemKey: string): void;
}

/** The kind of activity, its fields, and its products with their discounts. */
export function MarketingPlanForm({ chooseProducts, chooseSkus }: Props) {
  const form = useOpenPlanPart(({ form }) => form);
  const planId = useOpenPlanPart(({ plan }) => plan?.id);
  const isBusy = useOpenPlanPart(({ work }) => work !== '');
  if (!form) return null;
  return (
    <div className="activity-form" inert={isBusy}>
      <Activity key={`fields ${planId}`} form={form} />
      <Products key={`products ${planId}`} {...{ form, chooseProducts, chooseSkus }} />
    </div>
  );
}
