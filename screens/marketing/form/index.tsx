import type { ComponentProps } from 'react';
import { useOpenPlanPart } from '../open-plan-context.ts';
import { Activity } from './activity.tsx';
import { Products } from './products.tsx';
import './form.css';

/** The kind of activity, its fields, and its products with their discounts. */
export function PlanForm(products: Omit<ComponentProps<typeof Products>, 'form'>) {
  const form = useOpenPlanPart(({ form }) => form);
  if (!form) return null;
  return (
    <div className="activity-form">
      <Activity form={form} />
      <Products form={form} {...products} />
    </div>
  );
}
