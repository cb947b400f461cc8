/*
 * Fills the page with an empty state whose button asks the editor for an empty draft, followed by
 * a numbered outline of the work. It holds no state: the parent passes the editor and the busy
 * flag that blocks the button.
 */
import { FormOutlined, PlusOutlined } from '@ant-design/icons';
import { ActionButton } from '../kit/actions/index.ts';
import { EmptyState } from '../kit/page/index.ts';
import type { DraftEditor } from './draft-editor/index.ts';
import './start-card.css';

/**
 * The first text of each pair is also the React key of its list item, so no two may be equal.
 */
const STEPS = [
  ['放入素材', '选择商品文件夹，或粘贴拼多多商品链接'],
  ['填写商品', '标题、类目、规格与价格，边填边保存'],
  ['检查并上架', '逐店检查，通过后创建任务并开始上架'],
] as const;

/** Shown instead of the draft's cards while no draft is open. */
export function StartCard({ editor, busy }: { editor: DraftEditor; busy: boolean }) {
  return (
    <section className="panel start-card">
      <EmptyState
        icon={<FormOutlined />}
        title="开始填写一个商品"
        text="点击“新建商品”开始；也可以继续上次未完成的填写。"
        actions={
          <ActionButton
            type="primary"
            uiRole="primary"
            size="large"
            icon={<PlusOutlined />}
            disabled={busy}
            onClick={() => void editor.createDraft('empty')}
          >
            新建商品
          </ActionButton>
        }
      />
      <ol>
        {STEPS.map(([name, text]) => (
          <li key={name}>
            <b>{name}</b>
            <span>{text}</span>
          </li>
        ))}
      </ol>
    </section>
  );
}
