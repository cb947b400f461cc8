/*
 * Asks the host to test the connection of a stored channel, and shows the answer in an alert under
 * the button. What is sent is the channel's id, not its address or anything typed in the form, so
 * an edit counts only after a save. Success and failure both end in `outcome`, while `checking`
 * keeps a second request from starting.
 */
import { ApiOutlined } from '@ant-design/icons';
import { Alert, type AlertProps } from 'antd';
import { useState } from 'react';
import type { ImageChannel } from '../../contract/images/channels.ts';
import { sellerText } from '../../contract/seller-texts/index.ts';
import { ActionButton } from '../kit/actions/index.ts';
import { invokeInBackground } from '../kit/command.ts';
import { userErrorText } from '../kit/error-text.ts';
import { READ_LIMIT } from '../kit/time-limit.ts';

interface Props {
  /** As it is stored, because that is what the host checks. */
  channel?: ImageChannel;
  disabled?: boolean;
}

/** Tells whether the service can be reached from this computer. */
export function ConnectionCheck({ channel, disabled }: Props) {
  const [outcome, setOutcome] = useState<Pick<AlertProps, 'type' | 'title' | 'description'>>();
  const [checking, setChecking] = useState(false);

  async function check({ id, base_url }: ImageChannel) {
    // The last outcome stays in view until the new one replaces it.
    setChecking(true);
    // `URL.parse` gives null instead of throwing when it can't read the address. The text is then
    // shown as it was stored.
    const title = `已检查 ${URL.parse(base_url)?.host ?? base_url}`;
    try {
      const { notice } = await invokeInBackground(
        'sop.image_connection_test',
        { profile_id: id },
        READ_LIMIT,
      );
      setOutcome({ type: 'success', title, description: sellerText(notice) });
    } catch (error) {
      setOutcome({ type: 'error', title, description: userErrorText(error) });
    }
    setChecking(false);
  }

  return (
    <>
      <p className="hint">
        支持国内 Volcengine Ark 的 Seedream 5.0 Flash
        与即梦官方4.6异步接口。连接检查仅检查HTTPS，不发送密钥、不生成图片，不代表模型授权成功。即梦参考图1至14张、JPEG/PNG、每张不超过15MB且宽高不超过4096像素。
      </p>
      <ActionButton
        icon={<ApiOutlined />}
        loading={checking}
        disabled={disabled || checking || !channel}
        disabledReason={channel ? undefined : '请先保存图片渠道'}
        onClick={() => channel && void check(channel)}
      >
        检查HTTPS连接（不生成）
      </ActionButton>
      {outcome && <Alert showIcon {...outcome} />}
    </>
  );
}
