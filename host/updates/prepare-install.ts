export interface OpenWork {
  /** Requests to the sidecar, page reads and paid image calls that must come to their end first. */
  openWork(): number;
  /** Whether products are being published. Nobody may have asked for that: a plan does so by itself. */
  publishing(): Promise<boolean>;
  /** Ends the sidecar's input and settles when it is gone; with `force` it is soon killed. */
  endSidecar(options?: { force: boolean }): Promise<void>;
}

const WORK_PATIENCE_MS = 120_000;
const WORK_PAUSE_MS = 300;
const SIDECAR_PATIENCE_MS = 15_000;

/** Settles when the host may quit for an installation, and fails when it may not. */
export async function prepareUpdateInstall({ openWork, publishing, endSidecar }: OpenWork): Promise<void> {
  const deadline = Date.now() + WORK_PATIENCE_MS;
  while (openWork() > 0 || (await publishing())) {
    if (Date.now() >= deadline) throw new Error('还有操作没有完成，请等它们结束后再安装更新');
    await new Promise(resolve => setTimeout(resolve, WORK_PAUSE_MS));
  }

  const late = Promise.withResolvers<never>();
  const patience = setTimeout(
    () => late.reject(new Error('助手服务没有及时结束，请稍后再安装更新')),
    SIDECAR_PATIENCE_MS,
  );
  try {
    await Promise.race([endSidecar(), late.promise]);
  } catch (error) {
    // Nothing is open in it any more, and the next attempt must not wait for it again.
    void endSidecar({ force: true });
    throw error;
  } finally {
    clearTimeout(patience);
  }
}
