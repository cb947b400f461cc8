/*
 * Shows a call whose end the program can't determine, and lets the seller settle it. What is known
 * of the call comes first, then the way to import an image that was found, then one section for
 * each settlement the call allows. The buttons share the product's current step, and after each
 * the image is followed again to show the new state. A call that was settled as not executed keeps
 * the import section until something new is sent.
 */
import { Alert } from 'antd';
import { NOTHING_PAID } from '../../../../contract/images/costs.ts';
import type { Settlement, Unsettled } from '../../../../contract/images/decisions.ts';
import type { ConnectorPlanView, ConnectorSlotView } from '../../../../contract/images/making.ts';
import { RunButton } from '../../../kit/actions/index.ts';
import { userErrorText } from '../../../kit/error-text.ts';
import { useSimulation } from '../../../kit/payer.ts';
import { withoutServiceCode } from '../../../kit/service-code.ts';
import { shortTime } from '../../../kit/short-time.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { duringStep, useStep } from '../step-under-way.ts';
import { exportRequest, importAnswer, settleCall } from './settle-unclear-charge.ts';

interface Props {
  product: OpenProduct;
  plan: ConnectorPlanView;
  slot: ConnectorSlotView;
  /** Shows at once what has become of the image. */
  follow(): Promise<void>;
}

/** What the seller may have found out, what follows from it, and the button that says so. */
const FINDINGS: Record<Settlement, [finding: string, consequence: string, button: string]> = {
  not_executed: ['查到这次没有执行', '确认后可以重新制作，会再付费 1 次。', '确认没有执行'],
  discard_result: [
    '已扣费，但拿不到能用的图片',
    '已付的费用不会退回。放弃后可以重新制作，会再付费 1 次。',
    '放弃这次结果',
  ],
  review_again: ['再检查一次', '图片不会重新制作。使用收费模型时，检查按用量计费。', '允许再检查'],
};

/** A call that only the seller can settle: they may find out more than the program. Each finding has its own way on. */
export function OpenCall({ product, plan, slot, follow }: Props) {
  // `unsettled` is the call that still waits for a decision; `settled` is the last decision, which
  // is needed to tell whether the import is still possible.
  const { unsettled, settled } = slot;
  const step = useStep(product);
  // The texts below speak of payment in a simulation as well, so a line above them says that
  // nothing is paid.
  const isSimulated = useSimulation();
  // Its answer may still be found after the seller has settled it, as long as nothing new was sent.
  const isGivenUp =
    plan.state !== 'working' &&
    slot.state === 'rejected' &&
    settled?.settlement === 'not_executed' &&
    settled.call_id === slot.attempt?.id;
  // Where 'not_executed' is one of the choices, it is open whether the request ran, so its answer
  // may still turn up. Where it isn't, there is nothing to look for and the import is left out.
  const mayBeFound = isGivenUp || unsettled?.settlements.includes('not_executed');
  // Neither a decision to take nor an answer to find, so there is nothing to show.
  if (!unsettled && !mayBeFound) return null;

  // `follow` runs only when the step's promise has resolved; if it rejects, following is skipped.
  const button = (label: string, run: () => Promise<void>) => (
    <RunButton key={label} {...duringStep(step)} run={() => run().then(follow)}>
      {label}
    </RunButton>
  );
  return (
    <>
      {isSimulated && <p className="hint">{NOTHING_PAID}</p>}
      {unsettled ? (
        <WhatIsOpen slot={slot} call={unsettled} />
      ) : (
        <p>你已确认这次没有执行。继续做图时会重新制作这一张，再付费 1 次。</p>
      )}
      {mayBeFound && (
        <section>
          <h3>查到了这张图片</h3>
          <p className="hint">
            在核对信息的“response”后面粘贴服务商给的内容，在最后一行写明依据，再导入。不再付费。
          </p>
          <div className="controls">
            {button('导出核对信息', () => exportRequest(product, plan, slot))}
            {button('导入已取得响应', () => importAnswer(product, plan, slot))}
          </div>
        </section>
      )}
      {unsettled?.settlements.map(settlement => {
        // The finding of 'discard_result' says that the image can't be obtained. That fits only
        // while it may still be found; otherwise, as for an image that failed its check, the
        // heading just offers to make it again.
        const [finding, consequence, label] = FINDINGS[settlement];
        return (
          <section key={settlement}>
            <h3>{settlement === 'discard_result' && !mayBeFound ? '重新制作这一张' : finding}</h3>
            <p className="hint">{consequence}</p>
            <div className="controls">{button(label, () => settleCall(product, plan, settlement, slot))}</div>
          </section>
        );
      })}
    </>
  );
}

/**
 * Number and time help to find the request at the service, so they are left out once the image is
 * there. The program's own call id is shown if the service gave none.
 */
function WhatIsOpen({ slot, call }: { slot: ConnectorSlotView; call: Unsettled }) {
  const [title, text] = textsOf(slot, call);
  return (
    <>
      <Alert type="warning" title={title} description={text} />
      {!slot.asset && (
        <dl>
          <dt>请求编号</dt>
          <dd>{call.provider_request_id || call.call_id}</dd>
          <dt>发送时间</dt>
          <dd>{shortTime(call.at)}</dd>
        </dl>
      )}
    </>
  );
}

/**
 * Two facts choose the text: whether the image is there, and which settlements are allowed. An
 * image that may be discarded has failed its check, so this is asked before the general case of an
 * image with an unknown check.
 */
function textsOf(
  { asset, error }: ConnectorSlotView,
  { settlements }: Unsettled,
): [title: string, text: string] {
  if (asset && settlements.includes('discard_result'))
    return ['重做后仍没有通过检查', '不再自动重做，以免白付费。'];
  if (asset) return ['图片已经收到，检查结果未知', '这次检查可能已经计费，不会自动再检查。'];
  // Without an image, this choice means that even the charge is uncertain.
  if (settlements.includes('not_executed'))
    return [
      '可能已经扣费，但没有收到图片',
      '请在服务商控制台或客服核对该次请求。取得原始响应后，可按导出的核对信息导入恢复下载；不会自动重新生成。',
    ];
  // The charge is certain here, so the seller reads the error itself, without the code of the
  // service.
  return ['已经付费，但没有收到能用的图片', userErrorText(withoutServiceCode(error))];
}
