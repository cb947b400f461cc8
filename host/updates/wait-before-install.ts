import { refuse } from '../../platform/refusal.ts';
import { waitAtMost } from '../../platform/wait.ts';
import type { AllLastingWork } from '../lasting-work.ts';

export interface OpenWork {
  /** The number of sidecar requests and page reads that must end first. */
  openWork(): number;
  /** Most of it is paid, so an installation waits longer for it. */
  lasting: Pick<AllLastingWork, 'activities' | 'pauseAll'>;
  /** Whether products are being published. A scheduled task starts by itself, so no request shows it. */
  publishing(): Promise<boolean>;
  /** Ends the sidecar's input and waits until the sidecar has ended. With `force`, it is killed after a short time. */
  endSidecar(options?: { force: boolean }): Promise<void>;
}

const WORK_LIMIT_MS = 120_000;
/** A paid call may take five minutes. Then its answer is stored. */
const LASTING_WORK_LIMIT_MS = 330_000;
const CHECK_INTERVAL_MS = 300;
/** After this time an answer counts as lost, and the question is sent again. */
const ANSWER_LIMIT_MS = 30_000;
const SIDECAR_EXIT_LIMIT_MS = 15_000;

/** Waits until the host can quit for an installation. Throws when this takes too long. */
export async function prepareUpdateInstall(work: OpenWork): Promise<void> {
  const begun = Date.now();
  /** Other work has its whole time once this one has ended. */
  let lastingEnded = begun;
  for (;;) {
    const obstacle = await findObstacle(work);
    if (!obstacle) break;
    const now = Date.now();
    const isLasting = work.lasting.activities().length > 0;
    if (isLasting ? now - begun >= LASTING_WORK_LIMIT_MS : now - lastingEnded >= WORK_LIMIT_MS)
      throw refuse(obstacle);
    if (isLasting) lastingEnded = now;
    await new Promise(resolve => setTimeout(resolve, CHECK_INTERVAL_MS));
  }

  const { endSidecar } = work;
  const ended = endSidecar().then(() => true);
  if (await waitAtMost(SIDECAR_EXIT_LIMIT_MS, ended)) return;
  // It has no open work any more, and the next attempt must not wait for it again.
  void endSidecar({ force: true });
  throw refuse('还有工作没有及时结束，请稍后再安装更新');
}

/** The reason for which the sidecar can't be ended now, or an empty text. */
async function findObstacle({ openWork, lasting, publishing }: OpenWork): Promise<string> {
  const answer = await waitAtMost(ANSWER_LIMIT_MS, publishing()).catch(() => undefined);
  if (answer === undefined) return '不能确定商品是否正在上架，更新没有安装。请重新打开软件，再安装更新';
  if (answer)
    return '有商品正在上架或已暂停，更新没有安装。请等上架结束，或在“上架任务”点“停止全部”，再安装更新';
  // Checked last: new work may have begun during the question.
  const activities = lasting.activities();
  if (activities.length > 0) return `还有${activities.join('、')}，更新没有安装。请等结束后再安装更新`;
  return openWork() > 0
    ? '还有操作没有完成，更新没有安装。请稍后再试；如果还是这样，请重新打开软件再安装'
    : '';
}
