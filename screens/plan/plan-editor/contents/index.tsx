/*
 * Puts together the part of the editor that shows what a plan says. The proposal comes first and
 * needs no plan, while the title and the texts appear only once there is one. The table goes
 * through the planned SKU texts and looks up the SKU with the same id in the form, so that the
 * earlier, planned and present wording stand side by side.
 */
import { Table, type TableColumnType } from 'antd';
import type { PlannedSkuText, ProductPlan } from '../../../../contract/products/plan.ts';
import { skuLabel } from '../../../../contract/skus/shown-name.ts';
import { Card } from '../../../kit/page/index.ts';
import type { Editor } from '../editor.ts';

import { FinalTitle } from './final-title.tsx';
import { PointsToReview } from './points-to-review.tsx';
import { Proposal } from './proposal.tsx';

/** What the plan says, and how the seller has it proposed anew. */
export function ContentsPart({ editor }: { editor: Editor }) {
  const { plan } = editor.facts;
  return (
    <>
      <Proposal editor={editor} />
      <PointsToReview editor={editor} />
      {plan && <FinalTitle editor={editor} plan={plan} />}
      {plan && <PlanTexts editor={editor} plan={plan} />}
    </>
  );
}

/** What the listing is about, and the texts of its SKUs beside those that they had and have. */
function PlanTexts({ editor, plan }: { editor: Editor; plan: ProductPlan }) {
  const { form, preparation } = editor.job;
  // Undefined when the form has no SKU with this id. The columns allow for that, and the label is
  // then made from an empty record.
  const skuOf = (id: string) => form.skus?.find(sku => sku.id === id);
  const columns: TableColumnType<PlannedSkuText>[] = [
    { title: 'SKU编码', width: 120, render: (_, { id }) => skuOf(id)?.source_sku_code || skuOf(id)?.code },
    {
      title: '原文案',
      // The kept original goes first. Without one, the SKU in the form stands in, so this column
      // then reads the same as 现在的文案.
      render: (_, { id }) => skuLabel(preparation.sku_copy?.originals?.[id] ?? skuOf(id) ?? {}),
    },
    { title: '方案文案', render: (_, row) => skuLabel(row) },
    { title: '现在的文案', render: (_, { id }) => skuLabel(skuOf(id) ?? {}) },
  ];
  // Missing lists count as empty: the audiences show a dash and the table has no rows.
  const { direction, audiences = [], sku_copy = [] } = plan;
  const { sku_copy_review: review } = plan;
  return (
    <Card title="方案内容">
      <dl className="plan-editor-facts">
        <dt>经营方向</dt>
        <dd>{direction || '—'}</dd>
        <dt>目标人群</dt>
        <dd>{audiences.map(({ description }) => `${description}（推断）`).join('；') || '—'}</dd>
      </dl>
      <p className="hint">来源价格、库存与业务编码保持原值；图片清单是生产计划，尚不是图片成品。</p>
      {review && <p className="hint">{review.reason}</p>}
      <Table
        size="small"
        rowKey="id"
        columns={columns}
        dataSource={sku_copy}
        pagination={{ pageSize: 8, hideOnSinglePage: true, showSizeChanger: false }}
      />
    </Card>
  );
}
