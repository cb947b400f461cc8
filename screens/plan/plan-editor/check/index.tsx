import { Card, RowButton } from '../../../kit/page/index.ts';
import { StatusTag } from '../../../kit/tones.tsx';
import { planSections } from '../../plan-sections.ts';
import type { Editor } from '../editor.ts';
import { FIELDS } from '../where-to-settle.ts';
import { ForbiddenWords } from './forbidden-words.tsx';
import { ListingCard } from './listing-card.tsx';
import { ReadinessCard } from './readiness-card.tsx';
import { QualificationRow } from './rows-to-settle.tsx';
import { StoresAndDayCard } from './stores-and-day-card.tsx';

/** The last part: in which stores the plan is listed, whether it is ready, and how far it is after its adoption. */
export function CheckPart({ editor }: { editor: Editor }) {
  const { isAdopted, policy } = editor.facts;
  if (isAdopted)
    return (
      <>
        <ListingCard editor={editor} />
        <ForbiddenWords editor={editor} />
      </>
    );
  return (
    <>
      <StoresAndDayCard editor={editor} />
      {policy.auto_task_generation ? (
        <ReadinessCard editor={editor} />
      ) : (
        <Card title="方案检查">
          <PlanRows editor={editor} />
        </Card>
      )}
      <ForbiddenWords editor={editor} />
    </>
  );
}

/** How far each section of the product is. The page of the plan shows the same. */
export function PlanRows({ editor }: { editor: Editor }) {
  const { product, job, state, facts, open, navigate } = editor;
  const { hits, isAdopted } = facts;
  return (
    <ul className="plan-check">
      {planSections(job, state.unsaved).map(({ page, label, stage, step, later }) => (
        <li key={page}>
          <span>{label}</span>
          <StatusTag status={stage} />
          <span>{step ?? later}</span>
          <RowButton onClick={() => void navigate(page)}>{step ? '去处理' : '查看'}</RowButton>
        </li>
      ))}
      {hits.length > 0 && !isAdopted && (
        <li>
          <span>违禁词</span>
          <StatusTag status="待核对" />
          <span>文案里有 {hits.length} 处违禁词或违规词</span>
          <RowButton onClick={() => open('check', FIELDS.hits)}>查看</RowButton>
        </li>
      )}
      <QualificationRow product={product} job={job} editable={state.editable} />
    </ul>
  );
}
