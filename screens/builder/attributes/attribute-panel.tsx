import type { Draft } from '../../../contract/drafts.ts';
import type { AttributeState } from '../../../contract/readiness/index.ts';
import type { ChangeForm } from '../draft-editor/index.ts';
import { DraftAttributes } from './draft-attributes.tsx';
import { PlanAttributes, type PlannedProduct } from './plan-attributes.tsx';

type Props = { editable: boolean; change: ChangeForm } & (
  | { mode?: 'builder'; item: Draft; onState?(state: AttributeState): void }
  | {
      mode: 'productPlan';
      item: PlannedProduct;
      /** A text that changes each time the attributes were saved. */
      persistedSignature?: string;
    }
);

/** The attributes of a product, and what the marketplace asks for in its category. */
export function AttributePanel(props: Props) {
  return props.mode === 'productPlan' ? <PlanAttributes {...props} /> : <DraftAttributes {...props} />;
}
