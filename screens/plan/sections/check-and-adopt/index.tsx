import { useOpenStep } from '../../images/oneclick/open-sets.ts';
import type { Editor } from '../../plan-editor/editor.ts';
import { ImageSourceCard } from './image-source-card.tsx';
import { ListingCard } from './plan-check-card.tsx';
import './check.css';

/** The listing as it will be adopted. The main button above adopts it. */
export function CheckSection({ editor }: { editor: Editor }) {
  const oneclick = useOpenStep(editor);
  return (
    <>
      <ListingCard editor={editor} oneclick={oneclick} />
      {editor.facts.plan && <ImageSourceCard editor={editor} oneclick={oneclick} />}
    </>
  );
}
