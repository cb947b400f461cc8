/*
 * Draws the card that reads a product from its link and offers the result for the draft. Text,
 * reading, filling and logging out all go to the reads object from useLinkReads, and the state of
 * this draft's read comes back from there. That state picks what is shown: progress in the card's
 * note, an alert under the field, or the preview. Entry, progress and preview need a draft in the
 * state editing, while the task and the copy notices show in other states too.
 */
import { DownloadOutlined } from '@ant-design/icons';
import { Alert, type AlertProps, Input } from 'antd';
import { memo, useEffect, useId } from 'react';
import type { Draft } from '../../../contract/listings/drafts.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { Duration } from '../../kit/duration.tsx';
import { Card } from '../../kit/page/index.ts';
import { helpWhileReading, unreadNews } from '../../kit/product-page-texts.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import type { DraftEditor } from '../draft-editor/index.ts';
import { draftStanding } from '../draft-standing.ts';
import { LinkPreview } from './preview.tsx';
import type { LinkRead, LinkReads } from './read-and-fill.ts';
import { useLinkReads, useSteadyField } from './use-product-link.ts';
import './product-link.css';

interface Props {
  item: Draft;
  editable: boolean;
  editor: Pick<DraftEditor, 'runBuilderAction' | 'acceptBuilderItem' | 'forgetLeftOut' | 'followStored'>;
}

/**
 * Serves as the button's label and goes into the help texts, so that they name the button as the
 * seller sees it.
 */
const READ = '读取商品';

/** Fills a listing with a product that the marketplace has already. The seller can go on with the listing meanwhile. */
export const LinkCard = memo((props: Props) => {
  const { item, editor } = props;
  const [reads, read, isTaken] = useLinkReads(item.id);
  // Runs at mount and again for another draft, reads object or editor, so an editor built anew
  // with each render would rejoin each time. The void keeps the result from being taken for a
  // cleanup function.
  useEffect(() => void reads.rejoin(item.id, editor), [reads, item.id, editor]);
  const isOpen = item.state === 'editing';
  const { task_record: task, copy_notices: notices = [], source_goods_id: source } = item;
  // The key on the preview's token mounts it afresh for another token, so its scrolling into view
  // happens again. The hint about an earlier import is left out once this read has been filled in,
  // and the task's status comes from the draft's standing when there is a publication.
  return (
    <Card
      className="link-card"
      title="商品链接"
      note={isOpen && <Progress read={read} isTaken={isTaken} />}
      actions={
        <ActionButton
          type="text"
          size="small"
          uiRole="delete"
          icon={null}
          onClick={() => void reads.logOut()}
        >
          强制退出读取账号
        </ActionButton>
      }
    >
      {isOpen && <LinkEntry {...props} reads={reads} read={read} isTaken={isTaken} />}
      {task && (
        <p className="hint">
          已有上架任务 {task.任务编号}，状态：{item.publication ? draftStanding(item).text : task.status}
        </p>
      )}
      {notices.length > 0 && (
        <Alert type={item.copy_title_pending ? 'warning' : 'success'} showIcon title={notices.join('；')} />
      )}
      {source && !read.isFilled && <p className="hint">当前表单保留此前导入的商品 {source} 的资料</p>}
      {isOpen && read.preview && (
        <LinkPreview
          key={read.preview.token}
          preview={read.preview}
          editable={props.editable}
          fill={() => reads.fill(item, editor)}
        />
      )}
    </Card>
  );
});

interface EntryProps extends Props {
  reads: LinkReads;
  read: LinkRead;
  isTaken: boolean;
}

/** Once its product was created, a listing has no use for this any more. */
function LinkEntry({ item, editable, editor, reads, read, isTaken }: EntryProps) {
  // A defined since means that a read is running: it sets the button to loading and the field to
  // read-only, so the link can still be selected and copied.
  const { text, since, preview } = read;
  const field = useId();
  useSteadyField();
  // With a preview in place the read button steps back to the normal role, because the preview
  // brings a primary button of its own.
  return (
    <>
      <div className="link-entry">
        <label className="visually-hidden" htmlFor={field}>
          拼多多商品链接
        </label>
        <Input.TextArea
          id={field}
          autoSize={{ minRows: 2, maxRows: 4 }}
          placeholder="粘贴拼多多商品链接，或手机APP的分享文案"
          value={text}
          disabled={!editable}
          readOnly={since !== undefined}
          onChange={({ target }) => reads.enter(item.id, target.value)}
        />
        <ActionButton
          uiRole={preview ? 'normal' : 'functional'}
          icon={<DownloadOutlined />}
          loading={since !== undefined}
          disabled={!editable || isTaken || text.trim() === ''}
          disabledReason={editable ? whyNotYet(isTaken) : undefined}
          onClick={() => void reads.read(item.id, editor)}
        >
          {READ}
        </ActionButton>
      </div>
      <p className="hint">
        支持浏览器链接和APP分享文案；后台链接可识别，后台数据读取尚未接通。首次在独立商品窗口登录拼多多，完成后再次点击读取。先预览再填入，不会自动发布。
      </p>
      <News read={read} />
    </>
  );
}

/**
 * Covers an editable draft; the caller gives no reason otherwise. The other read comes first,
 * because pasting a link would not open the button while that one runs.
 */
function whyNotYet(isTaken: boolean): string {
  return isTaken ? '正在读取另一个商品，请等它读完，或关闭商品窗口' : '请先粘贴链接';
}

/** How far the read is. What it has brought stands below, so only screen readers hear it here. */
function Progress({ read: { since, preview }, isTaken }: { read: LinkRead; isTaken: boolean }) {
  // The status element stays mounted while its text changes, as screen readers announce changes
  // inside a live region more reliably than a region that arrives with its text. A preview without
  // a title is announced by its source_id, and one without SKUs as 0.
  return (
    <>
      {since !== undefined && (
        <>
          <StatusTag kind="info" status="读取中" />
          <span className="link-duration">
            已用 <Duration since={since} />
          </span>
        </>
      )}
      {preview && <StatusTag kind="success" status="已读取" />}
      {isTaken && <span>{whyNotYet(isTaken)}</span>}
      <span className="visually-hidden" role="status">
        {since !== undefined && '正在读取商品'}
        {preview &&
          `已读取“${preview.form.title || preview.source_id}”（${preview.form.skus?.length ?? 0} 个SKU）`}
      </span>
    </>
  );
}

/** What the seller can do while the page is read, or when that has brought nothing. */
function News({ read: { since, unread } }: { read: LinkRead }) {
  // A running read hides the reason of the one before it. With neither a read nor a reason, no
  // alert is drawn.
  const news = since === undefined ? unread && newsOf(unread) : READING;
  return news ? <Alert className="alert-line" showIcon {...news} /> : null;
}

const READING: AlertProps = {
  type: 'info',
  title: '正在读取，可以接着填写',
  description: helpWhileReading(READ),
};

/**
 * Notices that are not errors, such as a request to log in, pass through unchanged. An error gets
 * a general title, and its own title moves into the description with a full stop added, so that
 * title should come without one.
 */
function newsOf(reason: string): AlertProps {
  const news = unreadNews(reason, READ);
  if (news.type !== 'error') return news;
  return { type: 'error', title: '没有读到商品', description: `${news.title}。已填写的资料没有变化。` };
}
