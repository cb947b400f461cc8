import { PictureOutlined } from '@ant-design/icons';
import { Alert, Input } from 'antd';
import { useState } from 'react';
import { isLost } from '../../../../contract/image-costs.ts';
import {
  type ConnectorPlanView,
  type ConnectorSlotView,
  LONGEST_REASON,
} from '../../../../contract/image-production.ts';
import { linesOf } from '../../../../contract/image-texts.ts';
import { NOT_OPEN_YET } from '../../../../contract/phrases.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { userErrorText } from '../../../kit/error-text.ts';
import { localImageUrl } from '../../../kit/local-image.ts';
import { withoutServiceCode } from '../../../kit/service-code.ts';
import { shortTime } from '../../../kit/short-time.ts';
import { useTypedText } from '../../../kit/typed-text.ts';
import type { OpenProduct } from '../../open-product/index.ts';
import { useProduct } from '../../open-product/open-products.ts';
import { pictureState } from './picture-state.ts';
import { rejectImage, whyNotAgain } from './rejected-images.ts';
import './made-image.css';

/** The id of the field. */
const REASON = 'made-image-reason';

interface Props {
  product: OpenProduct;
  plan: ConnectorPlanView;
  slot: ConnectorSlotView;
  /** The small picture, until the image itself is there. */
  picture?: string;
}

/** An image that is planned in another way is a new one, and nobody has paid for it yet. */
const CHANGE_IT = '现在要重新制作，请在图片规划里修改或删除这一张。';

/** One ordered image in full: what it was planned to say, what the check has found, and why it should be made again. */
export function MadeImage({ product, plan, slot, picture }: Props) {
  const { asset, src, copy, review, error } = slot;
  const { text } = pictureState(plan, slot);
  const words = linesOf(copy);
  const faults = review?.passed === false ? review.checks.issues : [];
  const isReviewed = asset && (plan.state === 'ready' || plan.state === 'paused');
  return (
    <div className="made-image">
      {asset && <LargePicture key={asset.sha256} small={picture} path={src} name={slot.label} />}
      {faults.length > 0 && <p className="made-image-fault">{faults.join('；')}</p>}
      {text === '待核对' && <OpenOutcome slot={slot} />}
      {(text === '失败' || isLost(slot)) && error && (
        <p className="made-image-fault">{userErrorText(withoutServiceCode(error))}</p>
      )}
      {isLost(slot) && <p className="hint">已经付费，不会自动重做。{CHANGE_IT}</p>}
      {text === '缺资料' && <p>{slot.needs_processing || error}</p>}
      {words.length > 0 && <p className="hint">规划的文字：{words.join(' · ')}</p>}
      {isReviewed && <Reason key={slot.id} {...{ product, slot }} />}
    </div>
  );
}

/** The image has its place before it is there. Until then, the small picture stands for it. */
function LargePicture({ small, path, name }: { small?: string; path: string | null; name: string }) {
  const [isThere, show] = useState(false);
  return (
    <div className="made-image-picture">
      {small && !isThere && <img src={small} alt={name} />}
      {path && <img src={localImageUrl(path)} alt={name} hidden={!isThere} onLoad={() => show(true)} />}
    </div>
  );
}

function OpenOutcome({ slot }: { slot: ConnectorSlotView }) {
  const { asset, attempt, provider_request_id } = slot;
  return (
    <>
      <Alert
        type="warning"
        title={asset ? '图片已经收到，检查结果未知' : '可能已经扣费，但没有收到图片'}
        description={`${asset ? '不会自动再检查。' : '请在服务商控制台或客服核对这次请求。不会自动重发。'}核对后继续的${NOT_OPEN_YET}。${asset ? '' : CHANGE_IT}`}
      />
      {!asset && attempt && (
        <dl>
          <dt>请求编号</dt>
          <dd>{provider_request_id || attempt.id}</dd>
          <dt>发送时间</dt>
          <dd>{shortTime(attempt.at)}</dd>
        </dl>
      )}
    </>
  );
}

function Reason({ product, slot }: Pick<Props, 'product' | 'slot'>) {
  const { rejected_images = [] } = useProduct(product).unsaved;
  const { reason = '' } = rejected_images.find(({ id }) => id === slot.id) ?? {};
  const closed = whyNotAgain(slot);
  const field = useTypedText({
    value: reason,
    send: text => rejectImage(product, slot, text),
    pauseMs: 400,
    sentence: true,
  });
  return (
    <div className="made-image-reason">
      <label htmlFor={REASON}>重做原因</label>
      <Input.TextArea
        id={REASON}
        rows={2}
        maxLength={LONGEST_REASON}
        disabled={closed !== ''}
        placeholder={closed || `${slot.label} 重做原因（不重做则留空）`}
        {...field}
      />
    </div>
  );
}

/** An image that is still wrong after all its tries needs the seller's word for another one. */
export function OneMoreTry({ plan }: Pick<Props, 'plan'>) {
  return (
    <div className="made-image-foot">
      <small>{['再付费 1 次', plan.profile.price_note?.trim()].filter(Boolean).join(' · ')}</small>
      <ActionButton icon={<PictureOutlined />} disabled disabledReason={`再做一次的${NOT_OPEN_YET}`}>
        再做一次
      </ActionButton>
    </div>
  );
}
