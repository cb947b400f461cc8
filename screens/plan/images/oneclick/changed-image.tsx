import { invokeInBackground } from '../../../kit/command.ts';
import { SERVICE_READ_LIMIT } from '../../../kit/time-limit.ts';
import { useAnswer } from '../../../kit/use-answer.ts';
import { EditDrawer } from './edit/index.tsx';
import type { SetProps } from './open-sets.ts';

interface Props extends SetProps {
  /** The id of the image. */
  chosen?: string;
  close(): void;
}

/** The drawer in which the seller has a part of an image changed, or takes one of its earlier versions. */
export function ChangedImage({ own, state, set, editor, chosen, close }: Props) {
  const slot = set.slots.find(({ id }) => id === chosen);
  // The image has another digest after each change.
  const question = slot?.sha256 ? `${slot.id} ${slot.sha256}` : null;
  const original = useAnswer(question, () => readOriginal(editor.product.id, set.set_id, slot?.id));
  if (!slot) return null;
  return (
    <EditDrawer
      set={set}
      slot={slot}
      busy={state.doing !== undefined || set.working === true}
      original={original.content}
      failure={
        state.failure?.of === 'editing' || state.failure?.of === 'choosing' ? state.failure : undefined
      }
      submit={edit => own.edit(slot.id, edit)}
      choose={version => own.chooseVersion(slot.id, version)}
      close={close}
    />
  );
}

async function readOriginal(id: string, set_id?: string, preview_slot_id?: string): Promise<string> {
  const shown = { id, job_id: id, set_id, preview_slot_id };
  const answer = await invokeInBackground('sop.preparation_oneclick_status', shown, SERVICE_READ_LIMIT);
  return 'original' in answer ? answer.original.data_url : '';
}
