import { CloseOutlined } from '@ant-design/icons';
import { useState } from 'react';
import type { ImageChannel } from '../../contract/images/channels.ts';
import { ActionButton, ActionModal, useFocusAfter } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { ownImageProfiles } from '../kit/image-channels.ts';
import { ReadContent } from '../kit/page/index.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';
import { useAnswer } from '../kit/use-answer.ts';
import type { StoppedChannel } from './channel-form.ts';
import { ImageChannelEditor } from './editor.tsx';
import { focusKey } from './fields.tsx';

interface Props {
  open: boolean;
  /** Images have stopped because of this channel. */
  stopped?: StoppedChannel;
  onClose(): void;
  /** Gets all channels, and the id of the saved one. The dialog then closes. */
  onSaved(channels: ImageChannel[], id: string): void;
}

/** The seller gives the key of an image service, or a new one when the last was refused. */
export function ImageChannelDialog({ open, ...dialog }: Props) {
  return open && <OpenDialog {...dialog} />;
}

function OpenDialog({ stopped, onClose, onSaved }: Omit<Props, 'open'>) {
  useFocusAfter();
  const [saving, setSaving] = useState(false);
  const answer = useAnswer('channels', readChannels);
  const hasOwn = ownImageProfiles(answer.content?.channels ?? []).length > 0;
  return (
    <ActionModal
      open
      title={hasOwn ? '设置图片渠道' : '填写图片服务密钥'}
      footer={null}
      // A click beside the dialog would drop what was entered.
      mask={{ closable: false }}
      onCancel={() => saving || onClose()}
    >
      <ReadContent name="图片渠道" {...answer}>
        {({ channels, simulated }) => (
          <div ref={stopped?.download_host ? undefined : focusKey}>
            <ImageChannelEditor
              channels={channels}
              simulated={simulated}
              stopped={stopped}
              onSaving={setSaving}
              onSaved={(saved, id) => {
                onSaved(saved, id);
                onClose();
              }}
            >
              <ActionButton icon={<CloseOutlined />} onClick={onClose}>
                取消
              </ActionButton>
            </ImageChannelEditor>
          </div>
        )}
      </ReadContent>
    </ActionModal>
  );
}

async function readChannels() {
  const [channels, { image_simulation: simulated }] = await Promise.all([
    invokeInBackground('sop.image_profiles', {}, READ_LIMIT),
    invokeInBackground('app.info', {}, READ_LIMIT),
  ]);
  return { channels, simulated };
}
