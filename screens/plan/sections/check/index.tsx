import { SettingOutlined } from '@ant-design/icons';
import { useState } from 'react';
import { ActionButton } from '../../../kit/actions/index.ts';
import type { Navigate } from '../../../kit/navigate.ts';
import { Card, RowButton } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import { planCompletion } from '../../completion.ts';
import type { PlannedJob } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { PlanEditorDrawer } from '../../plan-editor/index.tsx';
import { type PlanSection, planSections } from '../../plan-sections.ts';
import type { SectionProps } from '../section.ts';
import { AdoptedVersion } from './adopted-version.tsx';
import { QualificationRow } from './qualification-row.tsx';
import './check.css';

/** What the seller looks at before a plan is adopted. The main button above adopts it. */
export function CheckSection({ product, navigate }: SectionProps) {
  const { job, editable, unsaved } = useProduct(product);
  const [open, setOpen] = useState(false);
  if (!job) return null;
  return (
    <Card
      title="方案检查"
      actions={
        <ActionButton uiRole="functional" icon={<SettingOutlined />} onClick={() => setOpen(true)}>
          方案设置
        </ActionButton>
      }
    >
      <p className="hint">{whatFollows(job)}</p>
      <ul className="plan-check">
        {planSections(job, unsaved).map(section => (
          <SectionRow key={section.page} {...section} navigate={navigate} />
        ))}
        <QualificationRow product={product} job={job} editable={editable} />
      </ul>
      <AdoptedVersion job={job} />
      <PlanEditorDrawer id={product.id} open={open} close={() => setOpen(false)} navigate={navigate} />
    </Card>
  );
}

function SectionRow({ page, label, stage, step, navigate }: PlanSection & { navigate: Navigate }) {
  return (
    <li>
      <span>{label}</span>
      <StatusTag status={stage} />
      <span>{step}</span>
      <RowButton onClick={() => void navigate(page)}>{step ? '去处理' : '查看'}</RowButton>
    </li>
  );
}

function whatFollows(job: PlannedJob): string {
  const { canComplete, canCreateTask } = planCompletion(job);
  if (canComplete) return '方案已经齐全。采用后会固定这一版内容，接着选择店铺并上架。';
  if (canCreateTask) return '图片还没有完成。可以先新建上架任务，填好店铺和价格，图片验收后再发布。';
  return '系统将按当前资料继续处理；需要人工核对时集中提示。';
}
