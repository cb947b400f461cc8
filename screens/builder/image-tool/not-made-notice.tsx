import { Alert } from 'antd';
import { leavesDoubt } from '../../../contract/phrases.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import type { NotMade } from './listing-images.ts';

interface Props {
  ended: NotMade;
  /** The key isn't the seller's own. */
  isBuiltin: boolean;
  editable: boolean;
  giveKey(): void;
  /** Sends the same order again. */
  repeat(): void;
}

interface Notice {
  title: string;
  /** In place of the reason that was given. */
  text?: string;
  /** The same when the key isn't the seller's own. */
  builtinText?: string;
  button?: string;
}

const NOTICES: Record<NotMade['kind'], Notice> = {
  key: {
    title: '没有生成图片，也没有扣费',
    builtinText: '软件自带的密钥被拒绝，请联系提供软件的人',
    button: '更换密钥',
  },
  doubt: {
    title: '没有收到图片，可能已经扣费',
    text: '请先核对图片服务的账单，再决定是否重新制作。',
    builtinText: '软件自带的图片服务没有答复，可以重新制作。',
    button: '重新制作',
  },
  paid: { title: '图片还没有放进商品', button: '取回图片' },
  late: { title: '图片还没有送到', button: '继续等待' },
  outdated: {
    title: '没有生成图片，也没有扣费',
    text: '商品刚刚在别处有改动，已读取最新内容。请看过图片再生成。',
  },
  failed: { title: '这次没有新图片' },
};

/** What stands before a service's own code in its refusal. */
const CODE = /^(Seedream HTTP[^：]*)：/;

/** Why there is no new image, and how the seller goes on. */
export function NotMadeNotice({ ended: { kind, reason }, isBuiltin, editable, giveKey, repeat }: Props) {
  const { title, text, builtinText, button } = NOTICES[kind];
  const [, code] = CODE.exec(reason) ?? [];
  const isFailure = kind === 'key' || (kind === 'failed' && !leavesDoubt(reason));
  return (
    <Alert
      type={isFailure ? 'error' : 'warning'}
      showIcon
      title={title}
      description={
        <>
          {(isBuiltin && builtinText) || text || reason.replace(CODE, '')}
          {code && (
            <details className="image-tool-code">
              <summary>查看原始信息</summary>
              {code}
            </details>
          )}
        </>
      }
      action={
        button &&
        !(kind === 'key' && isBuiltin) && (
          <ActionButton disabled={!editable} onClick={kind === 'key' ? giveKey : repeat}>
            {button}
          </ActionButton>
        )
      }
    />
  );
}
