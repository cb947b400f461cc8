/*
 * Lets the seller choose the product's category, by the path selects or by clicking a proposed
 * one. Both ways go through chooseCategory, which edits the form and then starts filling
 * attributes from the facts. Proposals, the button that asks for them and the outcome line appear
 * only while no level of the category has been chosen.
 */
import { categoryNames } from '../../../../contract/listings/drafts.ts';
import { CategoryPathSelects, categoryPatch } from '../../../builder/attributes/index.ts';
import { ActionButton, changeAround, RunButton } from '../../../kit/actions/index.ts';
import { same } from '../../../kit/merge-changes.ts';
import { ModelPrice } from '../../../kit/page/index.ts';
import { hasPlan } from '../../generate-plan.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../../open-product/index.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import {
  CATEGORY_PLACE,
  categoryInName,
  chooseCategory,
  hasNoCategory,
  proposeCategory,
  proposedCategories,
} from './category.ts';

interface Props {
  product: OpenProduct;
  state: ProductState;
  job: PlannedJob;
}

/** The product's category. As long as it is open, the proposed ones are a click away. */
export function Category({ product, state, job }: Props) {
  const { editable, outcomes } = state;
  // Compared below with the proposal that the product's name itself says. The note depends on that
  // match alone, so it also shows when the seller picked the same path by hand.
  const names = categoryNames(job.form);
  // Who has begun to choose goes on by themselves.
  const isOpen = hasNoCategory(job);
  // Empty both when no proposal was ever made and when one came back without candidates. The
  // markup tells them apart by product_classification: if it exists, a hint asks the seller to
  // choose; if not, and there is a plan, the button offers to ask for proposals.
  const proposals = proposedCategories(job);
  return (
    <>
      <CategoryPathSelects
        form={job.form}
        editable={editable}
        change={patch => chooseCategory(product, patch)}
        note={same(categoryInName(job), names) ? '按商品名称选的，不对请改' : undefined}
      />
      {isOpen && proposals.length > 0 && (
        <div className="controls">
          <span className="hint">可能是</span>
          {proposals.map(({ id, path, reason }) => (
            <ActionButton
              key={id}
              size="small"
              title={reason}
              disabled={!editable}
              onClick={event =>
                changeAround(event.currentTarget, () => chooseCategory(product, categoryPatch(path)))
              }
            >
              {path.join(' / ')}
            </ActionButton>
          ))}
        </div>
      )}
      {isOpen && proposals.length === 0 && hasPlan(job) && (
        <div className="controls">
          {job.preparation.product_classification ? (
            <span className="hint">没有合适的类目可以推荐，请自己选择</span>
          ) : (
            <>
              <RunButton size="small" disabled={!editable} run={() => proposeCategory(product)}>
                推荐类目
              </RunButton>
              <span className="hint">
                按商品名称和事实推荐。
                <ModelPrice />
              </span>
            </>
          )}
        </div>
      )}
      {isOpen && <OutcomeLine outcome={outcomes[CATEGORY_PLACE]} />}
    </>
  );
}
