/*
 * Shows the attachments, the text field and the send button for the next instruction. Text, files
 * and the working state live in the assistant's context, so a keystroke goes out through `write`
 * and comes back as `text`. Enter and the button both end in `submit`, pasted and chosen files
 * both in `addFiles`. While the assistant is working, the field and the attachment buttons are
 * closed.
 */
import { CloseOutlined, PaperClipOutlined, SendOutlined } from '@ant-design/icons';
import { Input } from 'antd';
import type { ClipboardEvent, KeyboardEvent, RefObject } from 'react';
import { assistantAttachmentAccept } from '../../contract/assistant-attachments.ts';
import { ActionButton, changeAround, FilesButton, useFocusReturn } from '../kit/actions/index.ts';
import { useAssistant, useAssistantPart } from './assistant-context.ts';

/** What the seller wants next, with its attachments. */
export function Composer({ field }: { field: RefObject<HTMLTextAreaElement | null> }) {
  const { write, send } = useAssistant();
  const text = useAssistantPart(({ text }) => text);
  const working = useAssistantPart(({ working }) => working);
  const focused = useFocusReturn(working);
  return (
    <div className="composer">
      <Attachments />
      <div className="composer-line">
        <Input.TextArea
          ref={shown => {
            // The ref of antd's text area is a handle around the element. The caller's `field`
            // wants the element itself, and gets null when the text area goes away.
            field.current = shown?.resizableTextArea?.textArea ?? null;
          }}
          aria-label="要做的事"
          placeholder="输入本次任务或当前商品的修改要求"
          autoSize={{ minRows: 3, maxRows: 6 }}
          value={text}
          disabled={working}
          onChange={({ target }) => write(target.value)}
          onKeyDown={sendWithEnter}
          onPaste={usePastedFiles()}
        />
        <ActionButton
          type="primary"
          uiRole="primary"
          icon={<SendOutlined />}
          loading={working}
          onClick={submit}
        >
          发送
        </ActionButton>
      </div>
      <p className="hint">按回车发送，Shift + 回车换行。要写入的内容，会先列出来等你确认。</p>
    </div>
  );

  function sendWithEnter(event: KeyboardEvent): void {
    // Enter during composition confirms a word of the input method and must not send a
    // half-written instruction. Shift + Enter keeps the browser's line break.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    // Without this, the browser would also add a line break to the text that is being sent.
    event.preventDefault();
    submit();
  }

  /** The field is closed until the assistant has answered. Then the seller goes on in it. */
  function submit(): void {
    // After a click the focus is on the button, so it is moved to the field first. The function
    // set next looks the field up at the time of the call, not now.
    field.current?.focus();
    focused.current = () => field.current;
    void send();
  }
}

function usePastedFiles() {
  const { addFiles } = useAssistant();
  return (event: ClipboardEvent) => {
    // With text on the clipboard the browser's own paste goes on, and no file is added.
    const { files } = event.clipboardData;
    // A table program also copies a picture of its cells.
    if (files.length === 0 || event.clipboardData.getData('text')) return;
    event.preventDefault();
    // Copied into an array at once, because the clipboard's data can't be read after the event has
    // ended.
    void addFiles([...files]);
  };
}

/**
 * A file is removed by its object, not by its place or name, so two files with the same name stay
 * distinct. The pressed button disappears with its tag, which is why the removal goes through
 * `changeAround`.
 */
function Attachments() {
  const { addFiles, removeFile } = useAssistant();
  const files = useAssistantPart(({ files }) => files);
  const working = useAssistantPart(({ working }) => working);
  return (
    <section className="controls" aria-label="附件">
      <FilesButton
        size="small"
        icon={<PaperClipOutlined />}
        disabled={working}
        extensions={assistantAttachmentAccept}
        choose={addFiles}
      >
        添加附件
      </FilesButton>
      {files.map((file, index) => (
        // Two can have the same name.
        <span key={`${file.name}${index}`} className="attachment-tag">
          <span title={file.name}>{file.name}</span>
          <ActionButton
            size="small"
            type="text"
            icon={<CloseOutlined />}
            aria-label={`移除“${file.name}”`}
            disabled={working}
            onClick={({ currentTarget }) => changeAround(currentTarget, () => removeFile(file))}
          />
        </span>
      ))}
    </section>
  );
}
