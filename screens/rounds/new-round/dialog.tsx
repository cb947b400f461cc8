/*
 * Shows one modal with two faces, switched by whether the choice state holds a round. Without one,
 * the seller picks stores and a link count, or an earlier round, and the foot shows the cost next
 * to the button that generates. Generating, opening or copying puts a round into the state, and
 * title, body and foot change to its review; going back clears it. The choice object owns this
 * state and the parts only call its methods, while the payer of the images is read separately and
 * decides whether generating is possible.
 */
import { LeftOutlined, ReloadOutlined } from '@ant-design/icons';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { ActionButton, ActionModal, ClosedReasonContext, useFocusAfter } from '../../kit/actions/index.ts';
import { type ImagePayer, useImagePayer } from '../image-payer.ts';
import { LastFailure } from '../last-failure.tsx';
import { leaving } from '../leaving.ts';
import type { OpenRound } from '../open-round/index.ts';
import { MultiLinkReviewPanel } from '../review/index.tsx';
import { RoundContext } from '../use-round.ts';
import { Cost } from './cost.tsx';
import { EarlierRounds } from './earlier-rounds.tsx';
import { type ChoiceProps, createRoundChoice, type RoundChoiceState, type Step } from './round-choice.ts';
import { Source } from './source.tsx';
import type { TaskStore } from './store-choices.ts';
import { Stores } from './stores.tsx';
import './new-round.css';

interface Props {
  parentRecordId: string;
  /** As they are when the dialog opens. */
  taskStores: TaskStore[];
  onClose(): void;
  /** Closes the dialog, and shows this round among those that can be published. */
  toPublish(planId: string): void;
}

/** From a product of the day, the seller has several listings made, or opens those that were made before. */
export function MultiLinkGenerateDialog({ parentRecordId, taskStores, onClose, toPublish }: Props) {
  // The initializer runs on the first render only, so the choice and its state survive later
  // renders, and a changed taskStores prop has no effect until the dialog is mounted anew.
  const [choice] = useState(() => createRoundChoice(parentRecordId, taskStores));
  // The function that open returns becomes the effect's cleanup: unmounting drops the reads under
  // way and keeps a generate that has not yet sent its create request from making a round.
  useEffect(() => choice.open(), [choice]);
  useFocusAfter();
  // Both functions are handed over without their object, so neither may rely on "this".
  const state = useSyncExternalStore(choice.subscribe, choice.state);
  const { round } = state;
  const payer = useImagePayer();
  useEffect(() => round?.open(), [round]);
  const close = leaving(onClose);
  return (
    <ClosedReasonContext value={state.running ? '正在处理，请稍候' : ''}>
      <ActionModal
        open
        centered
        className="round-dialog"
        width="min(1160px, 96vw)"
        title={
          round ? (
            <>
              多链接审核 <small>{round.state().round?.product_title}</small>
            </>
          ) : (
            '生成多个链接'
          )
        }
        keepsTyping
        onCancel={close}
        footer={
          round ? (
            <ReviewFoot
              key={round.planId}
              round={round}
              close={close}
              goBack={leaving(choice.backToChoice)}
            />
          ) : (
            <ChoiceFoot choice={choice} state={state} payer={payer} close={close} />
          )
        }
      >
        {/* Another one for each round, so that it begins at its top. */}
        <div key={round?.planId} className="round-body">
          {round ? (
            <RoundContext value={round}>
              <MultiLinkReviewPanel
                show={choice.showRound}
                toPublish={leaving(() => toPublish(round.planId))}
              />
            </RoundContext>
          ) : (
            <Choice choice={choice} state={state} />
          )}
        </div>
      </ActionModal>
    </ClosedReasonContext>
  );
}

/**
 * Only failures of a step the seller started appear here. Failed reads are kept apart, in
 * roundsFailure and sourceFailure.
 */
function Choice({ choice, state }: ChoiceProps) {
  const { failure } = state;
  return (
    <>
      <div className="round-choice">
        <div className="round-wishes">
          <Stores choice={choice} state={state} />
          <EarlierRounds choice={choice} state={state} />
        </div>
        <Source choice={choice} state={state} />
      </div>
      {failure && <LastFailure title={FAILED[failure.step]} reason={failure.reason} />}
    </>
  );
}

/**
 * Typed over Step, so a new step without a title doesn't compile.
 */
const FAILED: Record<Step, string> = {
  generate: '生成没有开始',
  reextract: '卖点没有提取成功',
  copy: '链接没有复制成功',
  open: '链接没有打开',
};

/**
 * A missing key doesn't close the button: generate then gets false and begins only titles and SKU
 * texts. While a step runs, the button is closed even if nothing is missing.
 */
function ChoiceFoot({ choice, state, payer, close }: ChoiceProps & { payer: ImagePayer; close(): void }) {
  const { running } = state;
  const missing = missingFor(state, payer);
  return (
    <div className="controls">
      <Cost linkCount={state.linkCount} payer={payer} />
      {/* A seller who presses Enter at once has not read what will be paid. */}
      <ActionButton autoFocus onClick={close}>
        关闭
      </ActionButton>
      <ActionButton
        type="primary"
        uiRole="primary"
        loading={running === 'generate'}
        disabled={running !== null || missing !== ''}
        disabledReason={missing}
        onClick={() => void choice.generate(!payer.lacksKey)}
      >
        生成
      </ActionButton>
    </div>
  );
}

/** Why no round can be made yet. */
function missingFor({ chosen, source, sourceFailure }: RoundChoiceState, payer: ImagePayer): string {
  // The first reason that applies wins, so the order matters: a source can be loaded before any
  // store is ticked, and the seller should hear about the stores first.
  if (chosen.length === 0) return '请先勾选目标店铺';
  if (!source) return sourceFailure ? '没能读到商品资料，请点“重新读取”' : '正在读取商品资料，请稍候';
  if (source.blockers.length > 0) return '当前资料不足，暂不能生成';
  // Until the payer is known, nobody can say what a click would cost.
  if (!payer.isKnown) return payer.failure ? '没能读到图片渠道，请点“重新读取”' : '正在读取图片渠道，请稍候';
  return '';
}

interface ReviewFootProps {
  round: OpenRound;
  close(): void;
  goBack(): void;
}

/**
 * The parent keys it by plan id, so another round mounts it again and autoFocus puts the focus on
 * 关闭 once more.
 */
function ReviewFoot({ round, close, goBack }: ReviewFootProps) {
  return (
    <div className="controls">
      <ActionButton icon={<LeftOutlined />} onClick={goBack}>
        返回选择
      </ActionButton>
      <ActionButton icon={<ReloadOutlined />} onClick={round.read}>
        刷新
      </ActionButton>
      <ActionButton autoFocus onClick={close}>
        关闭
      </ActionButton>
    </div>
  );
}
