/*
 * Builds the SKU part of the plan editor: the spec names, the SKU rows and the row that saves
 * them. The plan, the form and the unsaved input run through the functions of sku-plan.ts on each
 * render, and their results go down to the child components. Adoption switches the sources: an
 * adopted plan ignores unsaved input and has no save row.
 */
import { categoryNames } from '../../../../contract/listings/drafts.ts';
import type { ProductPlan } from '../../../../contract/products/plan.ts';
import { Card, EmptyState } from '../../../kit/page/index.ts';
import type { Editor } from '../editor.ts';
import { SaveRow } from '../save-row.tsx';
import { usePlatformNames } from './marketplace-names.ts';
import {
  adoptedSkus,
  areNamesCurrent,
  areSkusOutdated,
  currentSkus,
  nameProblem,
  specsOf,
} from './sku-plan.ts';
import { SkuRows } from './sku-rows.tsx';
import { updateSkuPlan } from './spec-name-actions.ts';
import { SpecNames } from './spec-names.tsx';
import './sku-plan.css';

/** What buyers choose by: the names of the specs, and what the plan says of each SKU. */
export function SkuPart({ editor, plan }: { editor: Editor; plan: ProductPlan }) {
  // A missing list and an empty one are treated alike.
  if (editor.job.form.skus?.length) return <SkuPlanCard editor={editor} plan={plan} />;
  return <EmptyState title="还没有SKU" text="请先在“商品文案”添加SKU。" />;
}

function SkuPlanCard({ editor, plan }: { editor: Editor; plan: ProductPlan }) {
  const { product, job, state, facts, editable } = editor;
  const { form, preparation } = job;
  const { isAdopted } = facts;
  const { unsaved } = state;
  const rules = plan.sku_plan?.rule_evidence;
  // Before adoption, the rules must be complete and also match the form's store and category, so
  // changing either makes this false.
  const isCurrent = isAdopted ? rules?.complete === true : areNamesCurrent(rules, form);
  // Nothing is read for an adopted plan or one with current names; `names` is then empty and
  // `canRead` false.
  const platform = usePlatformNames(form, !isCurrent && !isAdopted);
  // Empty until a complete read. nameProblem then still finds empty and repeated names, but can't
  // tell unknown ones.
  const offered = isCurrent ? (rules?.allowed_names ?? []) : platform.names;

  const specs = specsOf(plan, form, isAdopted ? {} : unsaved);
  // Without names of the specs, they are chosen in the listing builder, and no values were adopted.
  const isFrozen = isAdopted && Boolean(plan.sku_plan?.dimensions.length);
  // An adopted plan without named specs has no adopted values to show, so its rows come from the
  // form, still without unsaved input.
  const skus = isFrozen ? adoptedSkus(plan) : currentSkus(plan, form, isAdopted ? {} : unsaved);
  const edited = skus.filter(({ text, savedText }) => text !== savedText).length;
  // Compares ids, values, prices and stock. Sale texts don't count here, as `edited` covers them.
  const isOutdated = !isAdopted && areSkusOutdated(plan, skus);
  const category = isAdopted && rules ? rules.category : categoryNames(form);
  // `canRead` is also false when no read is needed, so current names have to be accepted on their
  // own.
  const hasTarget = isCurrent || platform.canRead;
  const problem = hasTarget ? nameProblem(specs, offered) : '请先选择目标店铺和类目';
  // The save row counts as edited for a changed sale text or a changed spec name, as the update
  // sends both.
  return (
    <Card title="SKU规格方案" note={`${skus.length} 个SKU`}>
      <p className="hint">
        类目：{category.filter(Boolean).join(' / ') || '未选择'}；规则：
        {isCurrent ? '已读取' : '未完整读取'}
        {!isAdopted && '。买家看到的规格文字在“商品文案”里改。'}
      </p>
      <SpecNames
        editor={editor}
        specs={specs}
        skus={skus}
        offered={offered}
        platform={platform}
        isCurrent={isCurrent}
      />
      <SkuRows
        product={product}
        skus={skus}
        attachments={preparation.attachments ?? []}
        isAdopted={isAdopted}
        editable={editable}
      />
      {!isAdopted && (
        <SaveRow
          editor={editor}
          inputs={['sale_contents', 'spec_names']}
          label="更新SKU规格方案"
          problem={problem}
          isEdited={edited > 0 || specs.some(({ name, savedName }) => name !== savedName)}
          save={() => updateSkuPlan(product, field => editor.open('sku', field))}
        >
          {hasTarget && (
            <UpdateText problem={problem} edited={edited} isOutdated={isOutdated} isCurrent={isCurrent} />
          )}
        </SaveRow>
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
  // Ordered by urgency, and only the first reason is shown. With a name missing, unsaved texts and
  // changed SKUs go unmentioned until a name is chosen.
  const text =
    problem ||
    (edited > 0 && `${edited} 个SKU的销售内容未保存，更新后保存。`) ||
    (isOutdated && 'SKU在生成方案后有改动，请更新。') ||
    (!isCurrent && '规格名称还没有按现在的店铺和类目核对，请更新。');
  return <span className={text ? 'spec-problem' : 'hint'}>{text || '方案与现在的SKU一致。'}</span>;
}
