import { Card, EmptyState, RowButton } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import { planSections } from '../../plan-sections.ts';
import type { Editor } from '../editor.ts';
import { ListingCard } from './listing-card.tsx';
import { QualificationRow } from './qualification-row.tsx';
import { ReadinessCard } from './readiness-card.tsx';
import { RuleHits } from './rule-hits.tsx';
import { TargetCard } from './target-card.tsx';
import './check.css';

/** The last part: in which stores the plan is listed, whether it is ready, and how far it is after its adoption. */
export function CheckPart({ editor }: { editor: Editor }) {
  const { plan, isAdopted, policy } = editor.facts;
  if (!plan) return <EmptyState title="还没有方案" text="生成方案后，在这里选择店铺、检查并采用。" />;
  if (isAdopted)
    return (
      <>
        <ListingCard editor={editor} />
        <RuleHits editor={editor} />
      </>
    );
  return (
    <>
      <TargetCard editor={editor} />
      {policy.auto_task_generation ? (
        <ReadinessCard editor={editor} />
      ) : (
        <Card title="方案检查">
          <PlanRows editor={editor} />
        </Card>
      )}
      <RuleHits editor={editor} />
    </>
  );
}

/** How far each section of the product is. */
export function PlanRows({ editor }: { editor: Editor }) {
  const { product, job, state, navigate } = editor;
  return (
    <ul className="plan-check">
      {planSections(job, state.unsaved).map(({ page, label, stage, step }) => (
        <li key={page}>
          <span>{label}</span>
          <StatusTag status={stage} />
          <span>{step}</span>
          <RowButton onClick={() => void navigate(page)}>{step ? '去处理' : '查看'}</RowButton>
        </li>
      ))}
      <QualificationRow product={product} job={job} editable={state.editable} />
    </ul>
  );
}
