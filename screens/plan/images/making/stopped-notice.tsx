import { Alert } from 'antd';
import { useState } from 'react';
import { type ConnectorPlanView, MOST_RETRIES } from '../../../../contract/image-production.ts';
import { ImageChannelDialog } from '../../../images/channel-editor/index.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { userErrorText } from '../../../kit/error-text.ts';
import type { Navigate } from '../../../kit/navigate.ts';
import { withoutServiceCode } from '../../../kit/service-code.ts';
import { readImageChannels } from '../../image-source.ts';
import type { ImagePlanView } from './image-plan-view.ts';
import { pictureState } from './picture-state.ts';

/** The service doesn't take the key, or not for this. */
const KEY_REFUSED = [401, 403];

interface Props {
  plan: ConnectorPlanView;
  view: ImagePlanView;
  /** The product has changed since the images were ordered. */
  isOutdated: boolean;
  navigate: Navigate;
}

/** Why the images aren't being made any more, and what is kept. */
export function StoppedNotice({ plan, view, isOutdated, navigate }: Props) {
  const [inDialog, openDialog] = useState(false);
  const { state, error, slots } = plan;
  if (isOutdated)
    return (
      <Alert
        className="alert-line"
        type="warning"
        showIcon
        title="商品资料有改动"
        description="这些图片不再继续制作，做好的都保留着。请按新资料重新开始做图。"
      />
    );
  if (state === 'needs_review' || (!view.isReadyToMake && state !== 'working'))
    return (
      <>
        {view.pending.map(({ code, slot_id, sku_id, reason, action }) => (
          <Alert
            key={`${code} ${slot_id} ${sku_id} ${reason}`}
            className="alert-line"
            type="warning"
            showIcon
            title={reason}
            description={action}
            action={
              <ActionButton size="small" onClick={() => void navigate('plan-basic')}>
                去补资料
              </ActionButton>
            }
          />
        ))}
      </>
    );
  const numbers = (text: string) =>
    slots.flatMap((slot, index) => (pictureState(plan, slot).text === text ? index + 1 : [])).join('、');
  if (state === 'uncertain') {
    const open = numbers('待核对');
    return (
      <Alert
        className="alert-line"
        type="warning"
        showIcon
        title="生成结果未知，已停止后续调用"
        description={open ? `第 ${open} 张可能已经扣费，请先核对。` : userErrorText(error)}
      />
    );
  }
  if (state === 'manual_review') {
    const failed = numbers('未通过');
    const passed = view.counts.completed;
    return (
      <Alert
        className="alert-line"
        type="warning"
        showIcon
        title={
          passed < slots.length
            ? `${passed} 成功 · ${slots.length - passed} 未通过`
            : '每张图片都通过了，整套没有通过检查'
        }
        description={
          failed ? `第 ${failed} 张已重做 ${MOST_RETRIES} 次。其余图片都已保留。` : userErrorText(error)
        }
      />
    );
  }
  if (state !== 'paused' || !error) return null;
  const isKeyRefused = slots.some(
    ({ state, http_status }) => state === 'rejected' && KEY_REFUSED.includes(http_status ?? 0),
  );
  return (
    <>
      <Alert
        className="alert-line"
        type="warning"
        showIcon
        title="做图停了下来"
        description={userErrorText(withoutServiceCode(error))}
        action={
          isKeyRefused && (
            <ActionButton size="small" uiRole="functional" icon={null} onClick={() => openDialog(true)}>
              更换密钥
            </ActionButton>
          )
        }
      />
      <ImageChannelDialog
        open={inDialog}
        onClose={() => openDialog(false)}
        onSaved={() => void readImageChannels()}
      />
    </>
  );
}
