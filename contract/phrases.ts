/** Sentences that one side says and another side tests for. Nobody writes them a second time. */

/** The Feishu connection is missing: stores and tasks can't be read. */
export const SETUP_REQUIRED_PHRASE = '请先完成飞书连接设置';

export const DISK_FULL = '磁盘空间不足，请清理磁盘后重试';

export const DRAFT_GONE = '填写记录不存在';
/** Once its product was created, a draft stays as it is. */
export const DRAFT_LOCKED = '记录已提交，不能修改';
export const MODEL_BUSY = 'AI正在处理其他请求';
export const REVISION_CONFLICT = '资料版本冲突，请重新打开当前任务';

/** In every message of a sidecar that ended: whether the request took effect is unknown. */
export const SIDECAR_ENDED = '服务退出';

/** The user's proxy can't be reached, in whatever words the failure itself says so. */
export const PROXY_ERROR_TEXT =
  '这台电脑设置了代理，但代理连不上。请打开加速器或 VPN，或到 Windows 设置 → 网络和 Internet → 代理里关闭"使用代理服务器"';

const IN_DOUBT = new RegExp(`未知|待核对|超时|timeout|timed out|unknown|${SIDECAR_ENDED}`, 'i');

/** Whether a failure leaves open if the work was done. Such work is never repeated without a look at it. */
export function leavesDoubt(failure: string): boolean {
  return IN_DOUBT.test(failure);
}
