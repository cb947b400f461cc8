/*
 * Runs image-plan operations on one product without a service. All operations share one
 * preparation record, and each stores the plan it returns there, so the next starts from it.
 * Ordering applies the plan, marks its proposal as adopted and freezes the input. The reader it
 * returns checks a receipt against that same input, preparation and draft.
 */
import assert from 'node:assert/strict';
import type { Payload } from '../../../../../contract/commands/index.ts';
import type { ImageDraft } from '../../../../../contract/images/plan-draft.ts';
import type { PlannedProduct } from '../../../../../images/plans/planned-product.ts';
import { operate } from '../../../../../images/plans/sop-image-workbench/index.ts';
import { newPreparation } from '../../../create-product.ts';
import type { ProductDraft, ProductJob } from '../../../record.ts';
import { frozenInput } from '../../order-contents.ts';
import { readImages } from '../image-checks.ts';

/** Plans the images of a product step by step, as its seller does, and then orders them. */
export function openPlan(product: PlannedProduct) {
  const preparation = { ...newPreparation('折叠收纳箱', ''), ...product.preparation };
  preparation.qualification = { status: 'not_applicable', source: '' };

  function plan(operation: string, changes: object = {}): ImageDraft {
    const request = { operation, ...changes };
    const { draft, operation_plan } = operate({ ...product, preparation }, request, { capture: own => own });
    // Without this the next operation would start again from the plan that the product came with.
    preparation.operation_plan = operation_plan;
    assert.ok(draft);
    return draft;
  }

  function order() {
    plan('apply');
    const { operation_plan } = preparation;
    // The proposal is read only after the apply step has stored its plan, so what is adopted is
    // the applied state.
    preparation.operation_plan = {
      ...operation_plan,
      state: '已采用方案',
      adopted: operation_plan?.proposed,
    };
    const draft = { form: product.form, assets: [] } as unknown as ProductDraft;
    const job = { id: product.id, preparation } as ProductJob;
    const input = frozenInput('/project', job, draft, 'images');
    return { order: input, read: (receipt: Payload) => readImages(receipt, input, preparation, draft) };
  }
  return { plan, order };
}
