import { EmptyState } from '../../../kit/page/index.ts';

import type { Editor } from '../editor.ts';
import { ListingCard } from './listing-card.tsx';
import { ReadinessCard } from './readiness-card.tsx';
import { RuleHits } from './rule-hits.tsx';
import { TargetCard } from './target-card.tsx';
import '../../sections/check/check.css';

/** The last part: in which store the plan is listed, whether it is ready, and how far it is after its adoption. */
export function CheckPart({ editor }: { editor: Editor }) {
  const { plan, isAdopted } = editor.facts;
  if (!plan) return <EmptyState title="还没有方案" text="生成方案后，在这里选择店铺、检查并采用。" />;
  return (
    <>
      {isAdopted && <ListingCard editor={editor} />}
      {!isAdopted && <TargetCard editor={editor} />}
      {!isAdopted && <ReadinessCard editor={editor} />}
      <RuleHits editor={editor} />
    </>
  );
}
