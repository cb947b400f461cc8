import { Alert } from 'antd';
import { leavesDoubt } from '../../../contract/phrases.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import type { NotMade } from './listing-images.ts';

interface Props {
  ended: NotMade;
  editable: boolean;
  giveKey(): void;
  /** Sends the same order again. */
  repeat(): void;
}

const NOTICES: Record<NotMade['kind'], { title: string; button?: string; isFailure?: true }> = {
  key: { title: '密钥不能用，没有生成图片', button: '更换密钥', isFailure: true },
  doubt: { title: '图片没有收到，可能已经扣费', button: '重新制作' },
  paid: { title: '图片已付费，还没有放进商品', button: '取回图片' },
  late: { title: '图片还没有送到', button: '继续等待' },
  outdated: { title: '商品刚刚在别处有改动，没有生成图片' },
  failed: { title: '没有生成图片', isFailure: true },
};

/** Why there is no new image, and how the seller goes on. */
export function NotMadeNotice({ ended: { kind, reason }, editable, giveKey, repeat }: Props) {
  const { title, button, isFailure } = NOTICES[kind];
  return (
    <Alert
      type={isFailure && !leavesDoubt(reason) ? 'error' : 'warning'}
      showIcon
      title={title}
      description={kind === 'outdated' ? '已读取最新内容。请先看一下图片，再决定是否生成。' : reason}
      action={
        button && (
          <ActionButton disabled={!editable} onClick={kind === 'key' ? giveKey : repeat}>
            {button}
          </ActionButton>
        )
      }
    />
  );
}
