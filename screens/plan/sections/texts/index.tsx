import { Alert } from 'antd';
import { useState } from 'react';
import { ActionButton, ClosedReasonContext } from '../../../kit/actions/index.ts';
import { EmptyState } from '../../../kit/page/index.ts';
import type { PlannedJob, ProductState } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { closedReason } from '../closed-reason.ts';
import type { SectionProps } from '../section.ts';
import { WRITTEN } from './listing-text.ts';
import { SkuTextsCard } from './sku-texts-card.tsx';
import { WrittenTexts } from './texts-card.tsx';
import './texts.css';

/** What the listing will say. The seller reads it, chooses among proposals, and writes it anew. */
export function CopySection({ product }: SectionProps) {
  const state = useProduct(product);
  const { job, work } = state;
  const [writing, write] = useState(false);
  if (!job) return null;
  const parts = { product, state, job };
  const closed = closedReason(state);
  return (
    <ClosedReasonContext value={work ? `${work.label}，请稍候` : closed}>
      {closed && <Alert type="info" showIcon title={`${closed}。`} />}
      {writing || hasTexts(state, job) ? (
        <WrittenTexts {...parts} />
      ) : (
        <NothingWritten editable={state.editable} write={() => write(true)} />
      )}
      <SkuTextsCard {...parts} />
    </ClosedReasonContext>
  );
}

/** Whether anything was proposed or written. A description can also come from the material that the seller has handed in. */
function hasTexts({ unsaved }: ProductState, { preparation }: PlannedJob): boolean {
  const { operation_plan: plan, copy_skills = {} } = preparation;
  if (plan?.proposed || plan?.adopted) return true;
  return WRITTEN.some(
    skill => unsaved[skill] !== undefined || (copy_skills[skill] && skill !== 'description'),
  );
}

interface NothingProps {
  editable: boolean;
  /** Lets the seller write the texts. */
  write(): void;
}

function NothingWritten({ editable, write }: NothingProps) {
  return (
    <section className="panel">
      <EmptyState
        title="还没有文案"
        text="生成商品方案后，这里会有标题、卖点、描述和目标人群，可以逐条挑选和修改。"
        actions={
          <ActionButton disabled={!editable} onClick={write}>
            自己填写
          </ActionButton>
        }
      />
    </section>
  );
}
