/*
 * Tells in one line how the recognition of the photos stands, and offers to stop waiting, to
 * confirm the roles or to run it again. `RecognitionLine` picks `Running` while `recognizing`
 * holds a start time and `Outcome` otherwise. `Outcome` tests its cases from the least finished to
 * the complete one, so each test relies on those before it. The buttons and the checkbox call
 * `intake`, and the result returns through its state.
 */
import { LoadingOutlined } from '@ant-design/icons';
import { Checkbox } from 'antd';
import { type ReactNode, useEffect, useState } from 'react';
import type { IntakeReceipt } from '../../../../contract/intake.ts';
import { ActionButton } from '../../../kit/actions/index.ts';
import { Duration } from '../../../kit/duration.tsx';
import { userErrorText } from '../../../kit/error-text.ts';
import { rolesText } from './for-creation.ts';
import type { IntakePhotos, PhotosState } from './index.ts';

interface Props {
  intake: IntakePhotos;
  state: PhotosState;
  disabled: boolean;
}

/** After this time, the seller need not wait any more. */
const PATIENCE_MS = 20_000;

/** How far the recognition is. It always has the same height, so that the photos below it stay where they are. */
export function RecognitionLine({ intake, state, disabled }: Props) {
  const { photos, recognizing, receipt, confirmedRoles } = state;
  // The confirmation is stored as this text, not as a flag. When a change to the photos gives
  // another text, the two no longer match and the box is unticked by itself; unticking it by hand
  // stores an empty string.
  const roles = rolesText(photos);
  return (
    <div className="photos-line" role="status">
      {recognizing === null ? <Outcome state={state} /> : <Running intake={intake} state={state} />}
      {recognizing === null && receipt && (
        <Checkbox
          disabled={disabled}
          checked={confirmedRoles === roles}
          onChange={({ target }) => intake.confirm({ confirmedRoles: target.checked ? roles : '' })}
        >
          用途已核对
        </Checkbox>
      )}
    </div>
  );
}

function Running({ intake, state }: Pick<Props, 'intake' | 'state'>) {
  const { photos, recognizing, waitsFor } = state;
  // The caller renders this component while `recognizing` isn't null, so the zero just satisfies
  // the type.
  const since = recognizing ?? 0;
  // A start at 1,000,000 ms makes it late from 1,020,000 ms on. The button needs `waitsFor` as
  // well: when nothing waits for the recognition, there is no wait to give up.
  const isLate = useIsPast(since + PATIENCE_MS);
  return (
    <>
      <span>
        <LoadingOutlined aria-hidden /> 正在识别 {photos.length} 张照片 · 已用 <Duration since={since} />
        <small>{waitsFor ? '可以继续填写' : '现在就能创建，不用等它'}</small>
      </span>
      {isLate && waitsFor && (
        <ActionButton size="small" onClick={() => intake.goOn()}>
          不再等待
        </ActionButton>
      )}
    </>
  );
}

function Outcome({ state }: Pick<Props, 'state'>) {
  const { photos, receipt, failure } = state;
  // Photos are listed before they are handed over. With two of five there, the text reads “第 3/5
  // 张”. This must be tested first, or photos still being read, with no receipt yet, would be
  // reported as failed.
  const arrived = photos.filter(({ handed }) => handed).length;
  if (arrived < photos.length)
    return (
      <span>
        <LoadingOutlined aria-hidden /> 正在读取第 {arrived + 1}/{photos.length} 张照片
      </span>
    );
  // No receipt counts as a failure even without a reason; the text then stands without one.
  if (failure || !receipt) return <Failure reason={failure}>照片没有识别成功</Failure>;
  const failed = receipt.images.filter(({ error }) => error);
  // When each photo has failed, the plain failure text is shown instead of “0 张已识别”.
  if (failed.length === photos.length) return <Failure reason={reasonOf(receipt)}>照片没有识别成功</Failure>;
  // With five photos and two errors this gives “3 张已识别 · 2 张没有成功”. A failed receipt without an
  // image error is put down to the SKU data.
  if (receipt.failed)
    return (
      <Failure reason={reasonOf(receipt)}>
        {failed.length > 0
          ? `${photos.length - failed.length} 张已识别 · ${failed.length} 张没有成功`
          : '照片已识别 · SKU资料没有识别成功'}
      </Failure>
    );
  const hasMain = photos.some(({ role }) => role === 'product_primary');
  return hasMain ? (
    <span>已识别 {photos.length} 张照片，请核对用途</span>
  ) : (
    <span className="photos-open">没有主照片，可继续录入，生成前请确认主照片。</span>
  );
}

function Failure({ reason, children }: { reason: string; children: ReactNode }) {
  return (
    <span className="photos-open" title={reason}>
      {children}
      {reason && `：${reason}`}
    </span>
  );
}

/** The model's reason is the last warning when it is about the SKUs. */
function reasonOf({ images, warnings }: IntakeReceipt): string {
  // The first image error wins, then the last warning. With neither, the empty string goes through
  // `userErrorText`.
  const reason = images.find(({ error }) => error)?.error ?? warnings.at(-1) ?? '';
  return userErrorText(reason);
}

/** Whether anything is left to be recognised. */
export function AgainButton({ intake, disabled }: Pick<Props, 'intake' | 'disabled'>) {
  // Read straight from the store, without a subscription. The button keeps up because
  // `PhotoSection`, which is subscribed, renders it again.
  const { recognizing, waitsFor, failure, receipt } = intake.state();
  const isRunning = recognizing !== null || waitsFor !== '';
  // Compared with `false` on purpose: without a receipt the value is undefined, which isn't done,
  // and the button stays usable.
  const isDone = !failure && receipt?.failed === false;
  const reason = isRunning ? '正在识别，请稍候' : '都识别过了。改了资料或照片会自动重新识别';
  return (
    <ActionButton
      size="small"
      disabled={disabled || isRunning || isDone}
      disabledReason={disabled ? undefined : reason}
      onClick={() => intake.recognizeAgain()}
    >
      重新识别用途
    </ActionButton>
  );
}

/**
 * Turns true once the time `at` has come, with a single timer instead of a ticking clock. If `at`
 * is 5,000 ms ahead, one render follows after about 5,000 ms; if it has passed, the delay is 0. A
 * later `at` clears the old timer and makes the answer false again.
 */
function useIsPast(at: number): boolean {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setTimeout(() => setNow(Date.now()), Math.max(0, at - Date.now()));
    return () => clearTimeout(timer);
  }, [at]);
  return now >= at;
}
