/*
 * Offers a new version in a dialog and takes it from download to installation with one click. The
 * phase from useUpdates opens the dialog, step holds what the click is doing, and attempts tells
 * whether its answer still counts. Closing the dialog ends the attempt, but doesn't cancel a
 * download that was asked for.
 */
import { CloseOutlined, RocketOutlined } from '@ant-design/icons';
import { useEffect, useState } from 'react';
import type { UpdatePhase } from '../../../contract/updates.ts';
import { ActionButton, ActionModal } from '../../kit/actions/index.ts';
import { onlyNewest } from '../../kit/only-newest.ts';
import { tellFailure } from '../../kit/tell-failure.ts';
import { PHASE_TEXTS } from './phase-texts.ts';
import { ReleaseNotes, UpdateError, UpdateProgress } from './update-facts.tsx';
import { askUpdater, readMaintenance, useUpdates } from './update-state.ts';

/**
 * After 30 seconds of installing, the dialog can be closed with its cross or the keyboard. The
 * button “稍后更新” stays disabled.
 */
const LONGEST_WAIT_MS = 30_000;
const OVERDUE = '安装还没有开始。可以先关闭这个提示，准备好后软件仍会自动退出并安装。';

/** What the button “立即更新” is doing. */
type Step = 'downloading' | 'installing';

/** Offers an update. It opens by itself, once for each new version. */
export function UpdateDialog() {
  const { update } = useUpdates();
  const { phase, version } = update;
  const [offered, setOffered] = useState('');
  const [open, setOpen] = useState(false);
  // React allows setting state during render here because offered then equals version, which ends
  // the loop. If 1.1.0 is put off and found again, the dialog stays closed; 1.2.0 opens it.
  if (phase === 'available' && version !== offered) {
    setOffered(version);
    setOpen(true);
  }

  // Read early, so that the version page has it when it opens.
  useEffect(() => void readMaintenance(), []);

  const [step, setStep] = useState<Step | null>(null);
  /** When the dialog is closed, its attempt doesn't go on to the next step. */
  const [attempts] = useState(onlyNewest);

  async function updateNow() {
    const isWanted = attempts.begin();
    try {
      // Replaced by the answer to the download, because update keeps the value it had when the
      // button was clicked.
      let ready = update;
      if (phase !== 'downloaded') {
        setStep('downloading');
        ready = await askUpdater('updates.download');
        // The seller has closed the dialog during the download. Going on would install an update
        // they have put off.
        if (!isWanted()) return;
      }
      // An answer in another phase ends in the catch below, so no installation is requested
      // without a finished download.
      if (ready.phase !== 'downloaded') throw new Error('更新没有下载完成，请稍后再试');
      setStep('installing');
      await askUpdater('updates.install');
      if (isWanted()) close();
    } catch (failure) {
      tellFailure(failure);
      // The failure is told even after closing. The step is reset only for the attempt that still
      // counts, because a newer one may already have set its own.
      if (isWanted()) setStep(null);
    }
  }

  function close() {
    attempts.dropOpen();
    setStep(null);
    setOpen(false);
  }

  // The step covers the time until the phase changes. The phase covers an installation that this
  // dialog didn't start.
  const installing = step === 'installing' || phase === 'installing';
  const overdue = useLongWait(open && installing);
  const closable = !installing || overdue;

  return (
    <ActionModal
      open={open}
      width={520}
      title={
        <>
          <span className="update-mark update-attention" aria-hidden="true">
            !
          </span>
          发现新版本 {version && `V${version}`}
        </>
      }
      closable={closable}
      keyboard={closable}
      mask={{ closable: closable && step === null }}
      onCancel={close}
      footer={
        <div className="controls">
          <ActionButton
            icon={<CloseOutlined />}
            disabled={installing}
            disabledReason="正在安装，请稍候"
            onClick={close}
          >
            稍后更新
          </ActionButton>
          <ActionButton
            uiRole="primary"
            type="primary"
            icon={<RocketOutlined />}
            loading={step !== null}
            disabled={step !== null || (phase !== 'available' && phase !== 'downloaded')}
            disabledReason={step ? '正在更新，请稍候' : PHASE_TEXTS[phase]}
            onClick={() => void updateNow()}
          >
            立即更新
          </ActionButton>
        </div>
      }
    >
      <div className="update-offer">
        <p className="update-step">{overdue ? OVERDUE : explain(phase, step)}</p>
        <UpdateProgress update={update}>{PHASE_TEXTS[phase]}</UpdateProgress>
        <ReleaseNotes notes={update.notes} />
        <UpdateError error={update.error} />
      </div>
    </ActionModal>
  );
}

/**
 * The step is looked at before the other phases. While an attempt is downloading, the text keeps
 * announcing the installation, even if the phase is already “downloaded”.
 */
function explain(phase: UpdatePhase, step: Step | null): string {
  if (step === 'installing' || phase === 'installing')
    return '正在等待进行中的工作结束，随后软件会自动退出并安装，请稍候。';
  if (step === 'downloading')
    return '下载完成后会自动退出并安装。现在不想安装，可以点“稍后更新”，下载会继续。';
  if (phase === 'error') return '更新没有完成。可以先关闭这个提示，再到“版本与更新”点“检查更新”。';
  if (phase === 'downloaded')
    return '新版本已经下载好。安装时软件会退出，装好后自动重新打开，请先保存正在填写的内容。';
  return '下载完成后，软件会退出并安装，装好后自动重新打开。请先保存正在填写的内容。';
}

/** Whether the seller has waited so long that they may close the dialog. */
function useLongWait(waiting: boolean): boolean {
  const [overdue, setOverdue] = useState(false);
  useEffect(() => {
    if (!waiting) return;
    const timer = setTimeout(() => setOverdue(true), LONGEST_WAIT_MS);
    // Runs when the waiting ends or the dialog is removed. Without the reset, the next
    // installation could be closed from its start.
    return () => {
      clearTimeout(timer);
      setOverdue(false);
    };
  }, [waiting]);
  return overdue;
}
