/*
 * Shows a written video script in a notice, with one copy button for the title and one for the
 * shots. The text leaves this notice through the clipboard, and closing it hands over to `close`.
 */
import { CopyOutlined } from '@ant-design/icons';
import { Alert, message } from 'antd';
import type { VideoText } from '../../../contract/images/single-image.ts';
import { ActionButton } from '../../kit/actions/index.ts';

/** A proposal for a short video, which the seller makes elsewhere. */
export function VideoScript({ text: { title, script, note }, close }: { text: VideoText; close(): void }) {
  return (
    <Alert
      type="success"
      showIcon
      title="短视频脚本"
      description={
        <div className="image-tool-script">
          <Part name="标题" text={title} />
          <Part name="镜头" text={script} />
          <p className="hint">{note}</p>
        </div>
      }
      closable={{ onClose: close }}
    />
  );
}

function Part({ name, text }: { name: string; text: string }) {
  // Both outcomes are handled in the same `then`, so a refused clipboard ends in a message and the
  // click handler can drop the promise.
  const copy = () =>
    navigator.clipboard.writeText(text).then(
      () => message.success(`已复制${name}`),
      () => message.error('没有复制成功，请选中文字后复制'),
    );
  return (
    <>
      <span>{name}</span>
      <p>{text}</p>
      <ActionButton size="small" icon={<CopyOutlined />} onClick={() => void copy()}>
        复制{name}
      </ActionButton>
    </>
  );
}
