import { CloseOutlined } from '@ant-design/icons';
import type { ImageChannel } from '../../../contract/image-profiles.ts';
import { ActionButton, ActionModal, useFocusAfter } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import { ReadContent } from '../../kit/page/index.ts';
import { READ_LIMIT } from '../../kit/time-limit.ts';
import { useAnswer } from '../../kit/use-answer.ts';
import { ImageChannelEditor } from './editor.tsx';

interface Props {
  open: boolean;
  onClose(): void;
  /** Gets all channels, with the saved one. The dialog then closes. */
  onSaved(channels: ImageChannel[]): void;
}

/** The seller gives the key of an image service, or a new one when the last was refused. */
export function ImageChannelDialog({ open, ...dialog }: Props) {
  return open && <OpenDialog {...dialog} />;
}

function OpenDialog({ onClose, onSaved }: Omit<Props, 'open'>) {
  useFocusAfter();
  const channels = useAnswer('channels', () => invokeInBackground('sop.image_profiles', {}, READ_LIMIT));
  return (
    <ActionModal open title="设置图片渠道" footer={null} onCancel={onClose}>
      <ReadContent name="图片渠道" {...channels}>
        {channels => (
          <ImageChannelEditor
            channels={channels}
            onSaved={saved => {
              onSaved(saved);
              onClose();
            }}
          >
            <ActionButton icon={<CloseOutlined />} onClick={onClose}>
              取消
            </ActionButton>
          </ImageChannelEditor>
        )}
      </ReadContent>
    </ActionModal>
  );
}
