import { useState } from 'react';
import { type OneclickSet, RAISE_LIMIT } from '../../../../contract/oneclick-set.ts';
import { ImageChannelDialog } from '../../../images/channel-editor/index.ts';
import { ActionButton, type ActionButtonProps, ActionModal } from '../../../kit/actions/index.ts';
import { readImageChannels } from '../../image-source.ts';
import type { Editor } from '../../plan-editor/editor.ts';
import type { OpenSet } from './open-set.ts';
import { settleInput } from './settle-input.ts';
import { missingElsewhere } from './standing.ts';

/** Leads to the first thing that keeps a set from beginning. */
export function WayOut({ set, editor }: { set: OneclickSet; editor: Editor }) {
  const [first] = missingElsewhere(set);
  if (!first) return <RaiseLimit />;
  return (
    <ActionButton
      size="small"
      uiRole="functional"
      icon={null}
      onClick={() => void settleInput(first, editor.job, editor.navigate)}
    >
      去补资料
    </ActionButton>
  );
}

/** For whoever looks after the program. */
export function RaiseLimit() {
  const explain = () =>
    ActionModal.info({ title: '怎样调高费用上限', content: `${RAISE_LIMIT}。`, okText: '知道了' });
  return (
    <ActionButton type="text" size="small" icon={null} onClick={explain}>
      怎样调高
    </ActionButton>
  );
}

/** Opens the channel that pays. Without one, or with a key that doesn't work, there are no images. */
export function ChannelButton({ own, ...button }: { own: OpenSet } & ActionButtonProps) {
  const [inDialog, openDialog] = useState(false);
  return (
    <>
      <ActionButton {...button} uiRole="functional" onClick={() => openDialog(true)} />
      <ImageChannelDialog
        open={inDialog}
        onClose={() => openDialog(false)}
        onSaved={() => void Promise.all([own.read(), readImageChannels()])}
      />
    </>
  );
}
