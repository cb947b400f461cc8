import { Alert } from 'antd';
import { BUILTIN_IMAGE_PROFILE, type ImageChannel } from '../../../contract/images/channels.ts';
import { leavesDoubt } from '../../../contract/unclear-failures.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { BUILTIN_REFUSALS, payerOf } from '../../kit/payer.ts';
import { serviceCode, withoutServiceCode } from '../../kit/service-code.ts';
import type { Ended, NotMade } from './order-image.ts';
import '../notices.css';

interface Props {
  ended: Extract<Ended, NotMade>;
  /** The seller's own channel that can make images, if there is one. */
  own: ImageChannel | undefined;
  editable: boolean;
  giveKey(): void;
  /** Sends the same order again, to the same channel or to the one with this id. */
  repeat(channel?: string): void;
  /** Pays for another image in place of one that is paid. */
  remake(): void;
}

interface Notice {
  title: string;
  /** In place of the reason that was given. */
  text?: string;
  /** The same when the key isn't the seller's own. */
  builtinText?: string;
  button?: string;
}

const NOTHING_CHARGED = '没有生成图片，也没有扣费';

const NOTICES: Record<NotMade['kind'], Notice> = {
  key: {
    title: NOTHING_CHARGED,
    builtinText: BUILTIN_REFUSALS.key,
    button: '更换密钥',
  },
  quota: { title: NOTHING_CHARGED, text: BUILTIN_REFUSALS.quota },
  busy: { title: NOTHING_CHARGED, builtinText: BUILTIN_REFUSALS.busy },
  doubt: {
    title: '没有收到图片，可能已经扣费',
    text: '请先核对图片服务的账单，再决定是否重新制作。',
    builtinText: '软件自带的图片服务没有答复，可以重新制作。',
    button: '重新制作',
  },
  paid: { title: '图片还没有放进商品', button: '取回图片' },
  missing: {
    title: '图片已付费，暂时取不到',
    text: '图片服务这次没有给出图片。请在一天内再取，取回不会再扣费。',
    button: '取回图片',
  },
  late: { title: '图片还没有送到', button: '继续等待' },
  // The seller may have waited for an image that has come meanwhile.
  outdated: {
    title: '这次没有生成图片，也没有扣费',
    text: '商品刚刚有改动，新图片可能已经在里面。请看过图片再生成。',
  },
  failed: { title: '这次没有新图片' },
};

/** Why there is no new image, and how the seller goes on. */
export function NotMadeNotice({ ended, own, editable, giveKey, repeat, remake }: Props) {
  const { kind, reason, channel, wish } = ended;
  const { title, text, builtinText, button } = NOTICES[kind];
  // A service charges nothing for what it refuses.
  const code = serviceCode(reason);
  const isFailure = kind === 'key' || (kind === 'failed' && !leavesDoubt(reason));
  const isBuiltin = channel === BUILTIN_IMAGE_PROFILE;
  /** The seller can do nothing about this channel, but can pay for the image with their own. */
  const canPay = isBuiltin && (kind === 'key' || kind === 'quota' || kind === 'busy');
  return (
    <Alert
      className="builder-notice"
      type={isFailure ? 'error' : 'warning'}
      showIcon
      title={wish.scene === 'video_ad' ? '这次没有写好脚本' : code ? NOTHING_CHARGED : title}
      description={
        <>
          {(isBuiltin && builtinText) || text || withoutServiceCode(reason)}
          {code && (
            <details className="image-tool-code">
              <summary>查看原始信息</summary>
              {code}
            </details>
          )}
          {canPay && own && <div>这张图片也可以{payerOf(own)}。</div>}
        </>
      }
      action={
        canPay ? (
          <ActionButton disabled={!editable} onClick={own ? () => repeat(own.id) : giveKey}>
            {own ? '用自己的密钥制作' : '填写自己的密钥'}
          </ActionButton>
        ) : (
          button && (
            <>
              <ActionButton disabled={!editable} onClick={kind === 'key' ? giveKey : () => repeat()}>
                {button}
              </ActionButton>
              {kind === 'missing' && (
                <ActionButton type="text" disabled={!editable} onClick={remake}>
                  重新制作
                </ActionButton>
              )}
            </>
          )
        )
      }
    />
  );
}
