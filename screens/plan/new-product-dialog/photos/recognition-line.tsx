/*
 * Renders how far photo recognition has got and what came of it, purely from `PhotosState`, and
 * hands the seller's clicks to `intake`. While `recognizing` holds a start time, a clock runs;
 * otherwise the outcome is worked out from the photos, the receipt and the failure. `isUnderWay`
 * gates the checkbox and the button for another attempt, so neither shows until all photos have
 * arrived and there is a receipt or a failure. The only state kept here is the time in
 * `useIsPast`.
 */
import { LoadingOutlined } from '@ant-design/icons';
import { Checkbox } from 'antd';
import { useEffect, useState } from 'react';
import { yuanText } from '../../../../contract/money.ts';
import type { IntakeReceipt } from '../../../../contract/products/photo-recognition.ts';
import { leavesDoubt } from '../../../../contract/unclear-failures.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { Duration } from '../../../kit/duration.tsx';
import { userErrorText } from '../../../kit/error-text.ts';
import { useModelPrice } from '../../../kit/page/index.ts';
import { useImageChannels } from '../../usable-channels.ts';
import type { IntakeSkuRow } from '../new-product-skus.ts';
import { rolesText } from './for-creation.ts';
import type { IntakePhotos, PhotosState } from './index.ts';
import { coverageText } from './sku-coverage.ts';

interface Props {
  intake: IntakePhotos;
  state: PhotosState;
  skus: readonly IntakeSkuRow[];
  disabled: boolean;
}

/** After this time, the seller need not wait any more. */
const PATIENCE_MS = 20_000;
/**
 * Ends with a full stop, because `Outcome` appends the failure or reason directly to it.
 */
const NOTHING = '照片没有识别成功，可以自己选用途。';

/** How far the recognition is, and what has come of it. */
export function RecognitionLine({ intake, state, skus, disabled }: Props) {
  // `confirmedRoles` is compared with the text of the current roles, so the box loses its tick as
  // soon as that text differs from the confirmed one.
  const { recognizing, receipt, failure, confirmedRoles } = state;
  const isDone = !isUnderWay(state);
  // `failure` means that the request brought no answer; `receipt.failed` means that an answer came
  // but is incomplete.
  const hasFailed = failure !== '' || receipt?.failed === true;
  return (
    <div className="photos-line">
      <div role="status">
        {recognizing === null ? (
          <Outcome state={state} skus={skus} />
        ) : (
          <Running intake={intake} state={state} />
        )}
      </div>
      {isDone && receipt && (
        <Checkbox
          disabled={disabled}
          checked={confirmedRoles === rolesText(state)}
          onChange={({ target }) => intake.confirmRoles(target.checked)}
        >
          用途已核对
        </Checkbox>
      )}
      {isDone && (hasFailed || intake.hasNewText()) && (
        <AgainButton intake={intake} state={state} disabled={disabled} />
      )}
    </div>
  );
}

/** Photos are still arriving, are being recognised, or wait for the template to be read. */
export function isUnderWay({ photos, recognizing, receipt, failure }: PhotosState): boolean {
  // `recognizing` is a time, so it is compared with null. With no photos the last term keeps this
  // true, as `recognize` then clears both the receipt and the failure.
  return recognizing !== null || photos.some(({ handed }) => !handed) || !(receipt || failure);
}

function Running({ intake, state }: Pick<Props, 'intake' | 'state'>) {
  const { photos, recognizing, waitsFor } = state;
  // `Running` is mounted only while `recognizing` is set, so the 0 merely satisfies the type.
  const since = recognizing ?? 0;
  const isLate = useIsPast(since + PATIENCE_MS);
  return (
    <>
      <span>
        <LoadingOutlined aria-hidden /> 正在识别 {photos.length} 张照片 · 已用 <Duration since={since} />
        <small>{waitsFor ? '可以继续填写' : '现在就能创建，没选用途的先不用'}</small>
      </span>
      {isLate && waitsFor && (
        <ActionButton size="small" onClick={() => intake.goOn()}>
          不再等待
        </ActionButton>
      )}
    </>
  );
}

function Outcome({ state, skus }: Pick<Props, 'state' | 'skus'>) {
  const { photos, receipt, failure } = state;
  const { usable = [] } = useImageChannels();
  // A count, not a position: with 2 of 5 photos handed over, the text says 3/5.
  const arrived = photos.filter(({ handed }) => handed).length;
  if (arrived < photos.length)
    return (
      <span>
        <LoadingOutlined aria-hidden /> 正在读取第 {arrived + 1}/{photos.length} 张照片
      </span>
    );
  if (!(receipt || failure)) return <span>读完资料后识别照片</span>;
  // The failure goes before the receipt, since a failed repeat leaves the receipt of the earlier
  // answer in the state.
  if (failure || !receipt) return <span className="intake-failure">{NOTHING + failure}</span>;
  const failed = receipt.images.filter(({ error }) => error);
  if (failed.length === photos.length)
    return <span className="intake-failure">{NOTHING + reasonOf(receipt)}</span>;
  // Reached only if at least one photo succeeded. Of 5 photos with 2 errors, it reports 3
  // recognised and 2 not; without image errors, it was the texts that failed.
  if (receipt.failed) {
    const sum =
      failed.length > 0
        ? `${photos.length - failed.length} 张已识别 · ${failed.length} 张没有成功`
        : '照片已识别 · 文字资料没有识别成功';
    return <span className="intake-open">{`${sum}：${reasonOf(receipt)}`}</span>;
  }
  const { cost_cny_known: cost } = receipt.billing;
  // While the channels are still unknown, `usable` is empty and the text is the one for SKUs whose
  // images aren't made.
  const coverage = coverageText(photos, skus, usable.length > 0);
  return (
    <span>
      已识别 {photos.length} 张照片{cost > 0 && ` · 花费 ${yuanText(cost)}`}
      {coverage && `，${coverage}`}。
    </span>
  );
}

/** The model's reason is the last warning when it is about the SKUs. */
function reasonOf({ images, warnings }: IntakeReceipt): string {
  // The first image error wins. Without errors and warnings the reason is empty.
  const reason = images.find(({ error }) => error)?.error ?? warnings.at(-1) ?? '';
  // Asking again is safe: answers that were paid for are known.
  return leavesDoubt(reason) ? '模型没有答复，可以重新识别' : userErrorText(reason);
}

/** Asks the model again about what it didn't recognise, or about all photos when the seller has changed the texts. */
function AgainButton({ intake, state: { failure, receipt }, disabled }: Omit<Props, 'skus'>) {
  // After a failed request the receipt may belong to an earlier answer, so its errors aren't
  // counted and the button shows no number.
  const failed = failure ? 0 : (receipt?.images.filter(({ error }) => error).length ?? 0);
  return (
    <ActionButton
      size="small"
      title={`按最新的商品资料识别照片。${useModelPrice()}。`}
      disabled={disabled}
      onClick={() => intake.recognizeAgain()}
    >
      重新识别用途{failed > 0 && `（${failed} 张）`}
    </ActionButton>
  );
}

/**
 * Tells whether a moment has passed, and renders again when it does. One timer is enough, as the
 * answer changes only once for each `at`.
 */
function useIsPast(at: number): boolean {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    // A moment already in the past gives a delay of 0 instead of a negative one. When `at`
    // changes, the cleanup drops the old timer.
    const timer = setTimeout(() => setNow(Date.now()), Math.max(0, at - Date.now()));
    return () => clearTimeout(timer);
  }, [at]);
  return now >= at;
}
