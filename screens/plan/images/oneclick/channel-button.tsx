/*
 * Joins a button to the image channel dialog, whose open state is kept here.
 */
import { KeyOutlined } from '@ant-design/icons';
import { useState } from 'react';
import { ImageChannelDialog } from '../../../image-channels/index.ts';
import { ActionButton, type ActionButtonProps } from '../../../kit/actions/index.ts';
import type { OpenSet } from './open-set.ts';
import { readPayers } from './open-sets.ts';

/** Leads to the image channel that pays for the set. */
export function ChannelButton({
  own,
  changed,
  ...button
}: ActionButtonProps & { own: OpenSet; changed?(): void }) {
  const [inDialog, openDialog] = useState(false);
  // The order of props matters: a caller's icon replaces the key, but a caller's onClick is
  // overridden by the one that opens the dialog.
  return (
    <>
      <ActionButton icon={<KeyOutlined />} {...button} onClick={() => openDialog(true)} />
      <ImageChannelDialog
        open={inDialog}
        onClose={() => openDialog(false)}
        onSaved={() => {
          // The caller's callback runs first, then the payers are read again.
          changed?.();
          readPayers(own);
        }}
      />
    </>
  );
}
