/*
 * Asks a background command for a tidied version of the draft and shows the result in a modal,
 * where the seller accepts or cancels it. Clicking the button stores the reply together with the
 * signature taken before the request. Rendering and accepting both compare that signature with the
 * present one, so a patch computed from older data is not applied. Accepting hands the patch to
 * the editor through `apply` and clears the preview, which closes the modal.
 */
import { Alert } from 'antd';
import { useState } from 'react';
import type { Draft, TidyPreview } from '../../../contract/listings/drafts.ts';
import { ActionButton, ActionModal } from '../../kit/actions/index.ts';
import { invokeInBackground } from '../../kit/command.ts';
import type { ChangeForm, RunAction } from '../draft-editor/index.ts';
import './auto-tidy.css';

interface Props {
  item: Draft;
  editable: boolean;
  /** A text that changes when the draft, the stores or the attribute rules change. */
  signature(): string;
  act: RunAction;
  apply: ChangeForm;
}

/** Tidies the draft by fixed rules, after the seller has seen what will change. */
export function AutoTidyTool({ item, editable, signature, act, apply }: Props) {
  /** `scope` is the signature for which the preview was made. */
  const [preview, setPreview] = useState<(TidyPreview & { scope: string }) | null>(null);
  // The state survives a switch to another draft, so the ids are compared: a preview made for one
  // draft stays hidden while another is open.
  const open = preview?.id === item.id;
  const current = open && preview.scope === signature();

  const ask = async () => {
    const reply = await act(async ({ id, revision }) => {
      // Taken before the request is awaited. If the draft, stores or rules change while the reply
      // is on its way, the scopes differ and the preview counts as outdated from the start.
      // Reading it afterwards would hide such a change.
      const scope = signature();
      return { ...(await invokeInBackground('builder.organize', { id, revision })), scope };
    }, '自动整理预览');
    // Without a result the earlier preview, if there is one, stays as it was.
    if (reply) setPreview(reply);
  };
  const applyPreview = () => {
    // The signature is read again at the click, because it may have changed since the render that
    // enabled the button.
    if (!preview || !editable || preview.scope !== signature()) return;
    apply(preview.patch);
    setPreview(null);
  };

  return (
    <>
      <ActionButton size="small" disabled={!editable} onClick={() => void ask()}>
        自动整理
      </ActionButton>
      <ActionModal
        title="自动整理预览"
        open={open}
        okText="应用整理"
        cancelText="取消"
        okButtonProps={{ disabled: !editable || !current || Object.keys(preview.patch).length === 0 }}
        onOk={applyPreview}
        onCancel={() => setPreview(null)}
      >
        {preview && <PreviewText preview={preview} />}
        {!current && (
          <Alert type="warning" showIcon title="预览后商品、店铺或类目属性有变化，请取消后重新整理。" />
        )}
      </ActionModal>
    </>
  );
}

function PreviewText({ preview }: { preview: TidyPreview }) {
  // A conflict named 材质 with the alternatives 棉 and 麻 becomes “材质：棉 / 麻”. The texts are only
  // shown; nothing here lets the seller choose one.
  const conflicts = preview.conflicts.map(({ name, alternatives }) => `${name}：${alternatives.join(' / ')}`);
  // An empty list joins to an empty string, so `||` puts the fallback words in its place: a
  // candidate without values reads “暂无候选值”.
  const candidates = preview.attribute_candidates.map(
    ({ name, values, sources }) =>
      `${name}：${values.join('、') || '暂无候选值'}（${sources.join('、') || '本机候选'}）`,
  );
  return (
    <div className="auto-tidy">
      <p className="hint">
        预览确定性的标题、编码、图片和类目属性整理；冲突保留人工判断，已有价格、库存与商品事实保持。应用后可撤销，不会创建任务或发布。
      </p>
      <Lines title="将要修改" lines={preview.changes} none="没有需要修改的内容" />
      <Lines title="仍需核对" lines={preview.to_check} none="没有需要核对的内容" />
      {conflicts.length > 0 && <Lines title="内容冲突" lines={conflicts} />}
      {candidates.length > 0 && <Lines title="属性候选" lines={candidates} />}
      <p className="hint">需要核对的内容不会自动填写，请在页面上确认。</p>
    </div>
  );
}

/**
 * `none` is shown for an empty list. Callers that leave it out render the section only when it has
 * lines.
 */
function Lines({ title, lines, none }: { title: string; lines: string[]; none?: string }) {
  return (
    <section>
      <h4>{title}</h4>
      {lines.length > 0 ? (
        <ul>
          {lines.map(line => (
            <li key={line}>{line}</li>
          ))}
        </ul>
      ) : (
        <p className="hint">{none}</p>
      )}
    </section>
  );
}
