/*
 * Builds the card where the seller checks the spec names and the sale text of the SKUs. The
 * exported component chooses between that card and two empty states; the card works out what it
 * shows from the job and the unsaved input on each render and keeps no state of its own. `offered`
 * comes from the plan's stored rules when they fit, otherwise from a separate read, and the same
 * list is shown, checked and handed to the update, so the three agree. The result of an update
 * comes back through the product's outcomes under UPDATE_PLACE.
 */
import { categoryNames } from '../../../../contract/drafts.ts';
import type { ProductPlan } from '../../../../contract/product-plan.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { Card, EmptyState } from '../../../kit/page/index.ts';
import type { OpenProduct, PlannedJob } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { OutcomeLine } from '../../outcome-line.tsx';
import { shownPlan, whyClosed } from '../shown-plan.ts';
import { SAVE_FIELDS } from '../unsaved-part.ts';
import { UPDATE_PLACE, updateSkuPlan } from './actions.ts';
import { usePlatformNames } from './platform-names.ts';
import {
  adoptedSkus,
  areNamesCurrent,
  areSkusOutdated,
  currentSkus,
  nameProblem,
  specsOf,
} from './sku-plan.ts';
import { SkuRows } from './sku-rows.tsx';
import { SpecNames } from './spec-names.tsx';
import './sku-plan.css';

const TITLE = 'SKU规格方案';

/** What buyers choose by: the names of the specs, and the text of each SKU. */
export function SkuSpecificationPlan({ product }: { product: OpenProduct }) {
  const { job } = useProduct(product);
  if (!job) return null;
  const { plan } = shownPlan(job);
  // A form without a list of SKUs counts as 0. The missing plan is reported first, so a product
  // with neither plan nor SKUs is asked for the plan.
  const count = job.form.skus?.length ?? 0;
  if (plan && count > 0) return <SkuPlanCard product={product} job={job} plan={plan} />;
  return (
    <Card title={TITLE}>
      {plan ? (
        <EmptyState title="还没有SKU" text="请先在“商品文案”添加SKU。" />
      ) : (
        <EmptyState title="还没有商品方案" text="生成商品方案后，可以在这里核对规格名称和销售内容。" />
      )}
    </Card>
  );
}

interface Props {
  product: OpenProduct;
  job: PlannedJob;
  plan: ProductPlan;
}

/**
 * An adopted plan is shown from its own records: unsaved input is left out and there is no update
 * row. Any other plan is set against the form as it is now.
 */
function SkuPlanCard({ product, job, plan }: Props) {
  const state = useProduct(product);
  const { form, preparation } = job;
  const { unsaved } = state;
  const { isAdopted } = shownPlan(job);
  const closed = whyClosed(state);
  const rules = plan.sku_plan?.rule_evidence;
  // An adopted plan only needs complete rules, whatever the form says by now. Before adoption the
  // rules are also checked against the form.
  const isCurrent = isAdopted ? rules?.complete === true : areNamesCurrent(rules, form);
  // Hooks must run on every render, so the condition is passed as an argument instead of being a
  // branch around the call.
  const platform = usePlatformNames(form, !isCurrent && !isAdopted);
  const offered = isCurrent ? (rules?.allowed_names ?? []) : platform.names;

  const specs = specsOf(plan, form, isAdopted ? {} : unsaved);
  const skus = isAdopted ? adoptedSkus(plan) : currentSkus(plan, form, unsaved);
  // Counts SKUs by comparing texts, so one that is typed back to its saved text drops out again.
  const edited = skus.filter(({ text, savedText }) => text !== savedText).length;
  const isOutdated = !isAdopted && areSkusOutdated(plan, skus);
  const category = isAdopted && rules ? rules.category : categoryNames(form);
  // False without a SKU plan or with an empty one. SpecNames then hides its own buttons, and the
  // names go out with the update below.
  const isNamed = Boolean(plan.sku_plan?.dimensions.length);
  const hasTarget = isCurrent || platform.canRead;
  // Without a store and category there is nothing to check the names against, so this message
  // takes the place of the check.
  const problem = hasTarget ? nameProblem(specs, offered) : '请先选择目标店铺和类目';

  return (
    <Card title={TITLE} note={`${skus.length} 个SKU`}>
      <p className="hint">
        类目：{category.filter(Boolean).join(' / ') || '未选择'}；规则：
        {isCurrent ? '已读取' : '未完整读取'}
      </p>
      <SpecNames {...{ product, specs, skus, offered, platform, isCurrent, isNamed, isAdopted, closed }} />
      <SkuRows
        product={product}
        skus={skus}
        attachments={preparation.attachments ?? []}
        isAdopted={isAdopted}
        closed={closed !== ''}
      />
      {!isAdopted && (
        <div id={SAVE_FIELDS.sku} tabIndex={-1} className="sku-plan-update">
          <div className="controls">
            <RunButton
              uiRole="functional"
              disabled={Boolean(closed || problem)}
              disabledReason={closed || problem}
              run={() => updateSkuPlan(product, offered)}
            >
              更新SKU规格方案
            </RunButton>
            {hasTarget && <UpdateText {...{ problem, edited, isOutdated, isCurrent }} />}
          </div>
          <OutcomeLine outcome={state.outcomes[UPDATE_PLACE]} />
        </div>
      )}
    </Card>
  );
}

interface UpdateTextProps {
  problem: string;
  /** How many sale texts aren't saved. */
  edited: number;
  /** The SKUs have changed since they were planned. */
  isOutdated: boolean;
  /** The names were checked for the listing's store and category. */
  isCurrent: boolean;
}

/** Why the seller should update the plan, or can't. */
function UpdateText({ problem, edited, isOutdated, isCurrent }: UpdateTextProps) {
  // The first reason that applies wins: with no problem, 2 edited texts and changed SKUs, only the
  // 2 unsaved texts are mentioned. If all are empty or false, the plan counts as up to date.
  const text =
    problem ||
    (edited > 0 && `${edited} 个SKU的销售内容未保存，更新后保存。`) ||
    (isOutdated && 'SKU在生成方案后有改动，请更新。') ||
    (!isCurrent && '规格名称还没有按现在的店铺和类目核对，请更新。');
  return <span className={text ? 'spec-problem' : 'hint'}>{text || '方案与现在的SKU一致。'}</span>;
}
