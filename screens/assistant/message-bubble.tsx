/*
 * Shows one message with its attachments, and buttons to delete the message or a single
 * attachment. Deleting goes through the assistant's `remove`, and the bubble itself only remembers
 * that a deletion is under way. An image is handed to `enlarge`, which the surrounding list
 * provides.
 */
import { CloseOutlined, DeleteOutlined } from '@ant-design/icons';
import { memo, useState } from 'react';
import type { AssistantMessage, MessageAttachment } from '../../contract/assistant.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { localImageUrl } from '../kit/local-image.ts';
import { useAssistant } from './assistant-context.ts';

interface Props {
  message: AssistantMessage;
  /** Shows the image with this address large. */
  enlarge(src: string): void;
}

/**
 * With `memo`, a bubble isn't drawn again just because the list is, as long as `message` and
 * `enlarge` are the same. The list passes a state setter as `enlarge`, which never changes.
 */
export const MessageBubble = memo(({ message, enlarge }: Props) => {
  const { remove } = useAssistant();
  const { role, content, attachments = [] } = message;
  const [removing, setRemoving] = useState(false);

  /** One after the other: an attachment is named by its place, and the next one may have that by now. */
  function removeOnce(index?: number): void {
    // Closes the delete buttons of this bubble until the deletion has ended, well or badly. With
    // attachments A, B and C, deleting place 0 moves B there, so a second click on 0 would take B
    // as well. Without an index, the whole message goes.
    setRemoving(true);
    void remove(message, index).finally(() => setRemoving(false));
  }

  // Shared by the buttons of the attachments and the one of the message, so none of them can start
  // while another is running.
  const closed = { disabled: removing, disabledReason: '正在删除，请稍候' };
  return (
    <li className="message" data-role={role}>
      <div className="bubble">
        {content}
        {attachments.length > 0 && (
          <div className="sent-files">
            {attachments.map((attachment, index) => (
              // Attachments have no id, and two can have the same name.
              <figure key={`${attachment.src}${index}`}>
                {attachment.kind === 'image' && attachment.src && (
                  <SentImage attachment={attachment} enlarge={enlarge} />
                )}
                <figcaption className="attachment-tag">
                  <span>{attachment.name}</span>
                  <ActionButton
                    size="small"
                    type="text"
                    icon={<CloseOutlined />}
                    aria-label={`删除附件“${attachment.name}”`}
                    {...closed}
                    onClick={() => removeOnce(index)}
                  />
                </figcaption>
              </figure>
            ))}
          </div>
        )}
      </div>
      <ActionButton
        size="small"
        type="text"
        icon={<DeleteOutlined />}
        aria-label="删除这条消息"
        title="删除这条消息"
        {...closed}
        onClick={() => removeOnce()}
      />
    </li>
  );
});

/**
 * Used only for attachments of the kind `image` that have an address. The figure's key contains
 * that address, so another image starts with `broken` unset.
 */
function SentImage({ attachment, enlarge }: { attachment: MessageAttachment } & Pick<Props, 'enlarge'>) {
  const { name, src } = attachment;
  const [broken, setBroken] = useState(false);
  // Replaces the button too, so an image that failed to load can't be opened large. It isn't tried
  // again while this stays mounted.
  if (broken) return <span className="sent-image">无法显示</span>;
  // `enlarge` gets the plain `src`, because the list uses it as the key of its large photos. Only
  // the `img` needs the converted address.
  return (
    <button type="button" className="sent-image" aria-label={`放大“${name}”`} onClick={() => enlarge(src)}>
      <img src={localImageUrl(src)} alt="" loading="lazy" decoding="async" onError={() => setBroken(true)} />
    </button>
  );
}
