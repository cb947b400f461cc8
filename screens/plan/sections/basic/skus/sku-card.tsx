/*
 * Draws the card of SKUs: counts what is still missing, offers the actions for it and hands the
 * lines to the table. Everything shown is derived anew from the job on each render, starting with
 * skuLines, which also yields lines for SKUs that were only recognised. The counts in the note,
 * the buttons and the rows share those lines, while the lack of photos is worked out from the job
 * itself. After a confirmation, control passes to goOn, which looks for the next price in the DOM
 * that the rows have drawn.
 */
import { CheckOutlined } from '@ant-design/icons';
import type { PlanMaterial } from '../../../../../contract/images/plan-draft.ts';
import { hasOwnPrices } from '../../../../../contract/skus/skus-from-tables.ts';
import { askForBatchTools } from '../../../../builder/sku-table/index.ts';
import { ActionButton, RunButton } from '../../../../kit/actions/index.ts';
import type { Navigate } from '../../../../kit/navigate.ts';
import { Card, EmptyState } from '../../../../kit/page/index.ts';
import { writePageState } from '../../../../kit/page-state.ts';
import { StatusTag } from '../../../../kit/state-colors.tsx';
import { hasPlan } from '../../../generate-plan.ts';
import type { OpenProduct, PlannedJob, ProductState } from '../../../open-product/index.ts';
import { OutcomeLine } from '../../../outcome-line.tsx';
import { picturesOfSkus, skusWithoutPhoto } from '../../../photos/skus-without-photo.ts';
import { closedReason } from '../../closed-reason.ts';
import { allColumnsOf, showSku } from '../../texts/sku-focus.ts';
import { confirmSkus, SKUS_PLACE } from './edit-and-confirm-skus.ts';
import { PricingChoice, PricingDetails } from './pricing.tsx';
import { skuLines } from './recognized-skus.ts';
import { SkuRows } from './sku-rows.tsx';

interface Props {
  product: OpenProduct;
  state: ProductState;
  job: PlannedJob;
  /**
   * An undefined list becomes an empty one in the card, so picturesOfSkus is given an array in
   * either case.
   */
  photos: PlanMaterial[] | undefined;
  /**
   * Takes a list because the card passes the ids of all SKUs without a photo, whereas a row passes
   * just its own.
   */
  choosePhoto(skus: string[]): void;
  navigate: Navigate;
}

/** What is sold: the SKUs with their quantities and prices, and what was recognised about them. */
export function SkuCard({ product, state, job, photos = [], choosePhoto, navigate }: Props) {
  const { editable } = state;
  // A success is told in the note beside the title. Any other outcome goes below the rows, so the
  // two places exclude each other.
  const outcome = state.outcomes[SKUS_PLACE];
  const lines = skuLines(job);
  const open = lines.filter(({ candidate }) => candidate && !candidate.confirmed).length;
  // A line without a SKU has no price to enter yet and doesn't count. A price of 0 counts as
  // missing, just like an empty one.
  const unpriced = lines.filter(({ sku }) => sku && !sku.price).length;
  // A line that lacks both quantity and unit counts once. Unlike the prices, lines that were only
  // recognised count here too: with two SKUs and one such line, the number can reach 3.
  const uncounted = lines.filter(({ values }) => !values.source_quantity || !values.source_unit).length;
  const lacking = skusWithoutPhoto(job);
  const isClosed = closedReason(state) !== '';
  // What the other page should show is settled before navigating there, and the same order holds
  // for the batch tools below.
  const openTable = () => {
    const last = job.form.skus?.at(-1);
    // Without SKUs, at(-1) gives undefined and there is nothing to point to. The button of the
    // empty state takes this path.
    if (last) showSku(job, last.id);
    writePageState(allColumnsOf(job), true);
    void navigate('plan-copy');
  };
  // One line that was only recognised is enough to get past this, even when the form has no SKUs.
  // A hook must not be added below this return, because React needs the same hooks on every
  // render.
  if (lines.length === 0)
    return (
      <Card title="SKU">
        <EmptyState
          title="还没有SKU"
          text="到“商品文案”的SKU表格里添加规格、价格和库存。"
          actions={
            <ActionButton uiRole="functional" onClick={openTable}>
              添加SKU
            </ActionButton>
          }
        />
      </Card>
    );
  return (
    <Card
      title="SKU"
      note={
        <>
          <span>{lines.length} 个SKU</span>
          {!isClosed && (
            <>
              {unpriced > 0 && <StatusTag status="待补齐">{unpriced} 个缺售价</StatusTag>}
              {uncounted > 0 && <StatusTag status="待补齐">{uncounted} 个缺数量或单位</StatusTag>}
              {lacking.length > 0 && <StatusTag status="待补齐">{lacking.length} 个缺照片</StatusTag>}
            </>
          )}
          {outcome?.kind === 'success' && <span role="status">{outcome.text}</span>}
        </>
      }
      actions={
        <>
          {/* They disappear afterwards. On the left, they leave the others in their places. */}
          {open > 0 && (
            <>
              {hasPlan(job) && <span className="hint">点“下一步”也会确认</span>}
              <RunButton
                size="small"
                icon={<CheckOutlined />}
                disabled={!editable}
                run={() => confirmSkus(product).then(goOn)}
              >
                确认SKU资料
              </RunButton>
            </>
          )}
          {lacking.length > 1 && (
            <ActionButton
              size="small"
              disabled={!editable}
              onClick={() => choosePhoto(lacking.map(({ id }) => id))}
            >
              统一选照片
            </ActionButton>
          )}
          <ActionButton size="small" disabled={!editable} onClick={openTable}>
            增减SKU
          </ActionButton>
          <ActionButton
            size="small"
            onClick={() => {
              askForBatchTools(job.id);
              void navigate('plan-copy');
            }}
          >
            批量编辑
          </ActionButton>
          <PricingChoice product={product} job={job} editable={editable} />
        </>
      }
    >
      <PricingDetails product={product} job={job} editable={editable} />
      <SkuRows
        product={product}
        lines={lines}
        photos={picturesOfSkus(job, photos)}
        choosePhoto={choosePhoto}
        editable={editable}
        ownPrices={hasOwnPrices(job.preparation)}
      />
      {outcome?.kind !== 'success' && <OutcomeLine outcome={outcome} />}
    </Card>
  );
}

/** The button that had the focus is gone. The seller goes on with the first price that is missing. */
function goOn(): void {
  // The browser moves the focus to the body when the focused element goes. Anything else means
  // that the seller is already somewhere else, and taking the focus away would interrupt the
  // typing.
  if (document.activeElement !== document.body) return;
  const rows = document.querySelector('.basic-skus');
  // A price below cost is marked as well, but carries data-advice since it is filled in. Without
  // the :not, the focus would stop there instead of at an empty price.
  const missing = rows?.querySelector<HTMLElement>('[data-column=SKU价格][data-marked]:not([data-advice])');
  // When no price is missing, the first input of the table gets the focus. When the table isn't
  // there, nothing happens.
  (missing ?? rows?.querySelector('input'))?.focus({ preventScroll: true });
}
