/*
 * Puts the dialog for one offer together and offers the ways out of it: close, skip, save or
 * generate. State flows one way: OfferDialog subscribes to the OpenOffer, and the sections below
 * get the preview and send changes back through the same offer. Whether the offer is closed
 * decides if fields can be edited, whether gaps are listed and which buttons the footer has.
 * Before saving, generating or closing an offer that has a record, isTypingTaken must agree, so
 * that typed text is not left behind.
 */
import { message } from 'antd';
import { type ReactNode, useRef, useSyncExternalStore } from 'react';
import { excessSkus, SPECS_KEPT } from '../../../contract/recognized-messages.ts';
import type { OfferGap } from '../../../contract/sourcing/offers.ts';
import type { SourcingPreview } from '../../../contract/sourcing/preview.ts';
import type { RecordState } from '../../../contract/sourcing/records.ts';
import {
  ActionButton,
  ActionModal,
  ClosedReasonContext,
  focusPart,
  RunButton,
  useFocusAfter,
} from '../../kit/actions/index.ts';
import { ModelPrice } from '../../kit/page/index.ts';
import { StatusTag } from '../../kit/state-colors.tsx';
import { isTypingTaken, useIsTyping } from '../../kit/unsaved-texts.ts';
import { isClosed, type OpenOffer, type OpenOfferState } from '../open-offer.ts';
import { STATES } from '../record-states.ts';
import { Category } from './category.tsx';
import { Decisions } from './decisions.tsx';
import { Facts } from './facts.tsx';
import { Gaps, unreadIn } from './gaps.tsx';
import { Notice } from './notice.tsx';
import { Material } from './pictures-and-attributes.tsx';
import { Skus } from './skus.tsx';
import './offer.css';

interface Props {
  offer: OpenOffer;
  /** How many offers of the batch come after this one. */
  remaining: number;
  openPlan(plan_id: string): Promise<void>;
}

/** Shows the open offer. The seller corrects it, and decides whether it becomes a product plan. */
export function OfferDialog(props: Props) {
  // The preview is split off so that it can be tested for null on its own; until there is one, no
  // dialog is drawn.
  const { preview, ...state } = useSyncExternalStore(props.offer.subscribe, props.offer.state);
  // The key makes React build a new dialog when another record is shown. Without it, local state
  // such as unfolded pictures would carry over from the offer before.
  return preview && <OpenDialog key={preview.record_id} {...props} preview={preview} state={state} />;
}

interface OpenProps extends Props {
  preview: SourcingPreview;
  state: Omit<OpenOfferState, 'preview'>;
}

function OpenDialog({ offer, remaining, openPlan, preview, state }: OpenProps) {
  const { record, failure } = state;
  const title = useRef<HTMLSpanElement>(null);
  useFocusAfter();
  const editable = !isClosed(state);
  const { active_sku_count, sku_limit } = preview;
  // This has to match the order in noticeFor, where a failure and needs_review come before the SKU
  // limit. When the limit is on top, Gaps leaves out the equal error; when something else is, Gaps
  // must still list it.
  const isLimitTold = !failure && record?.status !== 'needs_review';
  const isNew = record === null;

  /** What is typed belongs to the offer. Only a skipped one doesn't need it. */
  function close(): void {
    // For a new offer the left side is already true, so isTypingTaken isn't asked and a refused
    // text can't hold the dialog open. With a record, a text that is not taken stops the closing.
    if (isNew || isTypingTaken()) void offer.close();
  }

  return (
    <ActionModal
      open
      className="offer-dialog"
      width="95%"
      style={{ top: 12 }}
      title={
        <>
          <span ref={title} className="offer-title">
            {preview.title || '没有标题的商品'}
          </span>
          {record && <StatusTag kind={STATES[record.status].tone}>{STATES[record.status].label}</StatusTag>}
          {isNew && remaining > 0 && <small>这批还有 {remaining} 个商品</small>}
        </>
      }
      // Closing skips a new offer. A stray Enter or Escape must not.
      afterOpenChange={open => open && !isFieldInUse() && focusPart(title.current)}
      keyboard={!isNew}
      mask={{ closable: false }}
      keepsTyping={!isNew}
      onCancel={close}
      footer={<Footer offer={offer} preview={preview} state={state} close={close} />}
    >
      <Notice preview={preview} record={record} failure={failure} openPlan={openPlan} />
      <ClosedReasonContext value={isClosed(state) ? '方案已开始准备，只能查看' : ''}>
        <div className="offer-columns">
          <div className="offer-main">
            <Facts preview={preview} />
            <Material
              images={preview.images}
              summary={preview.image_summary}
              attributes={preview.source.attributes}
              hasRoom={preview.active_sku_count <= preview.sku_limit}
            />
            <Skus offer={offer} preview={preview} editable={editable} />
          </div>
          <div className="offer-side">
            <Decisions offer={offer} preview={preview} editable={editable} />
            <Category
              offer={offer}
              path={preview.category_path}
              recommendations={preview.category_recommendations}
              editable={editable}
            />
            <NotRead preview={preview} />
          </div>
        </div>
      </ClosedReasonContext>
      {!isClosed(state) && (
        <Gaps errors={preview.errors} told={isLimitTold ? excessSkus(active_sku_count, sku_limit) : ''} />
      )}
    </ActionModal>
  );
}

/** A quick seller has begun before the dialog stands still. */
function isFieldInUse(): boolean {
  // Only text fields count. If a button has the focus when the dialog has opened, the focus still
  // moves to the title.
  return document.querySelector('.offer-dialog :is(input, textarea):focus') !== null;
}

/**
 * The Record type demands a label for each OfferGap, so a gap added to the contract fails to
 * compile until it is named here.
 */
const GAPS: Record<OfferGap | 'per_sku_cost', string> = {
  title: '标题',
  supplier: '供货商',
  category: '类目',
  shipping_fee: '运费',
  skus: 'SKU',
  sku_matrix: 'SKU组合',
  primary_images: '主图',
  detail_images: '详情图',
  attributes: '商品属性',
  per_sku_cost: '逐 SKU 成本',
};

function NotRead({ preview: { missing, omitted, images, skus } }: { preview: SourcingPreview }) {
  // These pictures were saved once but have no local file to show now. They are still among the
  // saved ones by status, so the failed count doesn't tell of them.
  const lost = images.filter(({ status, src }) => status === 'saved' && src === null).length;
  return (
    <section className="offer-not-read" aria-label="未读取和未导入">
      <h3>未读取 / 未导入</h3>
      <p>{missing.length > 0 ? `未读取：${missing.map(gap => GAPS[gap]).join('、')}` : '货源资料全部读到'}</p>
      <p>{omitted.length > 0 ? `未导入：${omitted.join('；')}` : '无未导入项'}</p>
      {lost > 0 && <p>本地缓存不可用图片 {lost} 张，未重新下载。</p>}
      {skus.some(({ note }) => note.includes(SPECS_KEPT)) && <p>有规格去掉“【】”后会重复，已保留原规格。</p>}
      <p>组合装运费按后端预览结果确认，未读取时不会自动估算。</p>
    </section>
  );
}

/** What the seller should know before they have a plan generated. */
function hintFor(status: RecordState | undefined, hasLostPictures: boolean): ReactNode {
  // The order matters: a queued or doubtful record gets its own hint even if its pictures are
  // lost, and the advice to skip is left for the other states.
  if (status === 'queued') return '已在排队，会按这里的内容生成。';
  if (status === 'needs_review')
    return (
      <>
        重新生成会再写一次方案。
        <ModelPrice />。
      </>
    );
  if (hasLostPictures) return '图片都没有下载成功。建议跳过，稍后重新采集。';
  return (
    <>
      约 2 分钟。
      <ModelPrice />。
    </>
  );
}

function Footer({
  offer,
  preview,
  state,
  close,
}: Pick<OpenProps, 'offer' | 'preview' | 'state'> & { close(): void }) {
  const { record, deciding, saving } = state;
  const isTyping = useIsTyping();
  // This return must stay below useIsTyping, because React needs the same hooks in each render and
  // an offer can become closed while its dialog is open.
  if (isClosed(state))
    return (
      <div className="controls">
        <ActionButton onClick={close}>关闭</ActionButton>
      </div>
    );
  const isDoubtful = record?.status === 'needs_review';

  /** Every change is saved at once. So this only tells whether the last ones have arrived. */
  async function save(): Promise<void> {
    // If a typed text is not taken, saving ends here, and no message claims that anything was
    // saved.
    if (!isTypingTaken()) return;
    if (await offer.settle()) void message.success('修改已保存');
    else goToRefused();
  }

  // An offer for which no picture was read has a total of 0 and is not counted as having lost any:
  // 0 of 0 gives no warning, 0 of 5 does.
  const { total, saved } = preview.image_summary;
  // A plan without pictures costs as much.
  const hasLostPictures = total > 0 && saved === 0;

  // Unread source data can't be filled in by the seller, so it turns skipping into the main action
  // and rules out the attempt that typing or saving would otherwise allow.
  const isUnread = unreadIn(preview.errors).length > 0;
  const lack = isUnread ? '货源没有读全' : '请先补齐还差的内容';
  // Skip and generate are never both primary. For a doubtful record whose source was read in full
  // neither is, so that generating again isn't suggested as the plain next step.
  const leadsOn = !isDoubtful && !isUnread;
  // What is being typed or saved may be just what is missing.
  const canTry = preview.can_generate || (!isUnread && (isTyping || saving > 0));
  return (
    <div className="controls">
      <RunButton disabled={deciding !== null} run={save}>
        保存预览修改
      </RunButton>
      <span className="hint controls-end" data-warning={isDoubtful || hasLostPictures || undefined}>
        {deciding === 'close' ? '正在保存最后的修改…' : !isUnread && hintFor(record?.status, hasLostPictures)}
      </span>
      {record?.status !== 'skipped' && (
        <ActionButton
          type={isUnread ? 'primary' : 'default'}
          uiRole={isUnread ? 'primary' : 'normal'}
          loading={deciding === 'skip'}
          disabled={deciding !== null}
          onClick={() => void offer.skip()}
        >
          跳过这款
        </ActionButton>
      )}
      <ActionButton
        type={leadsOn ? 'primary' : 'default'}
        uiRole={leadsOn ? 'primary' : 'normal'}
        loading={deciding === 'generate'}
        disabled={deciding !== null || !canTry}
        disabledReason={deciding ? '正在处理，请稍候' : lack}
        onClick={() => {
          // goToRefused follows whenever generate resolves, whatever the result. If no field is
          // marked invalid it finds nothing and the focus stays where it is.
          if (isTypingTaken()) void offer.generate().then(goToRefused);
        }}
      >
        {isDoubtful ? '重新生成方案' : '生成商品方案'}
      </ActionButton>
    </div>
  );
}

/** A refused text keeps the offer open, and may be out of sight. */
function goToRefused(): void {
  // querySelector returns the first match in document order, so with several refused fields the
  // focus goes to the topmost in the markup.
  document.querySelector<HTMLElement>('.offer-dialog [aria-invalid]')?.focus();
}
