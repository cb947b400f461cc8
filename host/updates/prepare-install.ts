import { within } from '../within.ts';

export interface OpenWork {
  /** Requests to the sidecar, page reads and paid image calls that must come to their end first. */
  openWork(): number;
  /** Whether products are being published. Nobody may have asked for that: a schedule does so by itself. */
  publishing(): Promise<boolean>;
  /** Ends the sidecar's input and settles when it is gone; with `force` it is soon killed. */
  endSidecar(options?: { force: boolean }): Promise<void>;
}

const WORK_PATIENCE_MS = 120_000;
const WORK_PAUSE_MS = 300;
/** After that an answer counts as lost, and the question is put again. */
const ANSWER_PATIENCE_MS = 30_000;
const SIDECAR_PATIENCE_MS = 15_000;

/** Settles when the host may quit for an installation, and fails when it may not. */
export async function prepareUpdateInstall(work: OpenWork): Promise<void> {
  const deadline = Date.now() + WORK_PATIENCE_MS;
  for (;;) {
    const obstacle = await findObstacle(work);
    if (!obstacle) break;
    if (Date.now() >= deadline) throw new Error(obstacle);
    await new Promise(resolve => setTimeout(resolve, WORK_PAUSE_MS));
  }

  const { endSidecar } = work;
  const ended = endSidecar().then(() => true);
  if (await within(SIDECAR_PATIENCE_MS, ended)) return;
  // Nothing is open in it any more, and the next attempt must not wait for it again.
  void endSidecar({ force: true });
  throw new Error('助手服务没有及时结束，请稍后再安装更新');
}

/** What speaks against ending the sidecar now. */
async function findObstacle({ openWork, publishing }: OpenWork): Promise<string> {
  const answer = await within(ANSWER_PATIENCE_MS, publishing()).catch(() => undefined);
  if (answer === undefined) return '不能确定商品是否正在上架，更新没有安装。请重新打开程序，再安装更新';
  if (answer) return '有商品正在上架或已暂停，更新没有安装。请等上架结束，或在上架任务中停止全部，再安装更新';
  // Something may have begun while the answer was on its way.
  return openWork() > 0
    ? '还有操作没有完成，更新没有安装。请稍后再试；如果还是这样，请重新打开程序再安装'
    : '';
}
