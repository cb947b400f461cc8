import { IMAGES_OF_LINK } from '../../../contract/rounds/state.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { payerOf, useSimulation } from '../../kit/payer.ts';
import type { ChoiceProps } from './dialog.tsx';

/** So many images are made at once, each in about a minute. */
const IMAGES_A_MINUTE = 3;

/** What will be made, who pays for it and how long it takes. The seller reads it before the click. */
export function Cost({ choice, state: { linkCount, channel, channelFailure } }: ChoiceProps) {
  const isSimulated = useSimulation();
  const images = linkCount * IMAGES_OF_LINK;
  const links = `${linkCount} 个链接`;
  if (!channel)
    return (
      <p className="round-cost">
        <b>{links}</b>
        {channelFailure && (
          <>
            <span data-missing title={channelFailure}>
              图片渠道没有读取成功，还不知道谁付费。
            </span>
            <ActionButton size="small" onClick={() => void choice.readChannel()}>
              重新读取
            </ActionButton>
          </>
        )}
      </p>
    );
  if (!channel.has_key)
    return (
      <p className="round-cost">
        <b>{links}</b>
        <span data-missing>图片服务没有密钥，只生成标题和SKU文案。主图可以用自己的文件。</span>
      </p>
    );
  return (
    <p className="round-cost">
      <b>
        {links} · {images} 张主图
      </b>
      <span>
        {isSimulated
          ? '模拟图片，不会真的生成，也不收费'
          : `${payerOf(channel)} · 约 ${Math.ceil(images / IMAGES_A_MINUTE)} 分钟`}
      </span>
    </p>
  );
}
