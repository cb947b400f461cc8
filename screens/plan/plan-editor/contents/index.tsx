import type { Editor } from '../editor.ts';
import { FinalTitle } from './final-title.tsx';
import { Notices } from './notices.tsx';
import { PlanTexts } from './plan-texts.tsx';
import { Proposal } from './proposal.tsx';

/** What the plan says, and how the seller has it proposed anew. */
export function ContentsPart({ editor }: { editor: Editor }) {
  const { plan } = editor.facts;
  return (
    <>
      <Proposal editor={editor} />
      <Notices editor={editor} />
      {plan && <FinalTitle editor={editor} plan={plan} />}
      {plan && <PlanTexts editor={editor} plan={plan} />}
    </>
  );
}
