/** Sentences that one side sends and another side tests for. They are written only here. */

/** The Feishu connection is missing: stores and tasks can't be read. */
export const SETUP_REQUIRED_PHRASE = '请先完成飞书连接设置';

export const DISK_FULL = '磁盘空间不足，请清理磁盘后重试';
/** The exit code of a sidecar that can't start because the disk is full. */
export const DISK_FULL_EXIT = 28;

export const DATA_BLOCKED =
  '商品数据正被其他程序占用（例如备份或杀毒软件），暂时不能使用。请稍后再试；如果一直这样，请检查软件所在文件夹的访问权限';
/** The exit code of a sidecar that can't start because another program blocks one of its files. */
export const DATA_BLOCKED_EXIT = 16;

export const DRAFT_GONE = '填写记录不存在';
/** Once its product was created, a draft stays as it is. */
export const DRAFT_LOCKED = '记录已提交，不能修改';
export const REVISION_CONFLICT = '资料版本冲突，请重新打开当前任务';

/** The model takes one request at a time. */
export const MODEL_BUSY = 'AI正在处理其他请求';

/** A part of every message about a sidecar that has ended. Nobody knows then whether the request was carried out. */
export const SIDECAR_ENDED = '服务退出';

/** Shown in place of the original error when the user's proxy can't be reached. */
export const PROXY_ERROR_TEXT =
  '这台电脑设置了代理，但代理连不上。请打开加速器或 VPN，或到 Windows 设置 → 网络和 Internet → 代理里关闭"使用代理服务器"';

const IN_DOUBT = new RegExp(`未知|待核对|超时|timeout|timed out|unknown|${SIDECAR_ENDED}`, 'i');

/** Whether the work may have been done in spite of the failure. Somebody has to check that before it is repeated. */
export function leavesDoubt(failure: string): boolean {
  return IN_DOUBT.test(failure);
}
