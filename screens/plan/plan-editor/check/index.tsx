import type { Editor } from '../editor.ts';
import { ListingCard } from './listing-progress-card.tsx';
import { PublishingCard } from './publishing-card.tsx';
import { ReadinessCard } from './readiness-card.tsx';

/** The last part: how the plan gets to its stores, whether it is ready, and how far it is after its adoption. */
export function CheckPart({ editor }: { editor: Editor }) {
  const { isAdopted, policy } = editor.facts;
  if (isAdopted) return <ListingCard editor={editor} />;
  return (
    <>
      <PublishingCard editor={editor} />
      {policy.auto_task_generation && <ReadinessCard editor={editor} />}
    </>
  );
}
