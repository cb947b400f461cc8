import { IMAGES_OF_LINK } from '../../../contract/limits.ts';
import { ActionButton } from '../../kit/actions/index.ts';
import { type ImagePayer, NO_KEY } from '../image-payer.ts';

/** The service makes three images at once, and each takes about a minute. */
const IMAGES_A_MINUTE = 3;

/** What will be made, who pays for it and how long it takes. The seller reads it before the click. */
export function Cost({ linkCount, payer }: { linkCount: number; payer: ImagePayer }) {
  const images = linkCount * IMAGES_OF_LINK;
  const links = `${linkCount} 个链接`;
  if (!payer.isKnown)
    return (
      <p className="round-cost">
        <b>{links}</b>
        {payer.failure && (
          <>
            <span data-missing title={payer.failure}>
              没能读到图片渠道，还不知道谁付费。
            </span>
            <ActionButton size="small" onClick={payer.read}>
              重新读取
            </ActionButton>
          </>
        )}
      </p>
    );
  if (payer.lacksKey)
    return (
      <p className="round-cost">
        <b>{links}</b>
        <span data-missing>{NO_KEY}，只生成标题和SKU文案。主图可以用自己的图片。</span>
      </p>
    );
  const minutes = Math.ceil(images / IMAGES_A_MINUTE);
  return (
    <p className="round-cost">
      <b>
        {links} · {images} 张主图
      </b>
      <span>{payer.isSimulated ? payer.payer : `${payer.payer} · 约 ${minutes} 分钟`}</span>
    </p>
  );
}
