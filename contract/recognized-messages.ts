/** Sentences that one side sends and another side tests for. They are written only here. */

/** The Feishu connection is missing: stores and tasks can't be read. */
export const SETUP_REQUIRED_PHRASE = '请先完成飞书连接设置';
/** What the check of the Feishu tables says then. */
export const NO_TABLES_YET = '还没有连接飞书表格，连接后会自动检查';

/** The end of every message about a part of the program that comes later. */
export const NOT_OPEN_YET = '功能尚未开放';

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
/** The marketplace shows products only to buyers who have logged in. Each page adds its own button. */
export const LOGIN_NEEDED = '请先在商品窗口登录';
/** The seller has ended a read. */
export const READING_WINDOW_CLOSED = '商品窗口已关闭，读取已停止';
/** After what was to be clicked in the reading window. What was measured there follows, as JSON. */
export const NOT_CLICKABLE = '：目标未进入稳定可点击区域，已保留页面；诊断=';
/** What was read from a product page can't be used any more. */
export const PREVIEW_EXPIRED = '读取的商品资料已过期';
export const REVISION_CONFLICT = '资料版本冲突，请重新打开当前任务';

/** The model takes one request at a time. */
export const MODEL_BUSY = 'AI正在处理其他请求';

/** An image is paid, and only takes longer. */
export const FETCHED_LATER = '下次开始制作时会继续取回';

/** A part of what a SKU's image says that waits for its photo. */
export const SKU_PHOTO = '这个SKU的照片';

/** Somebody has sent what makes no sense. Nobody but the seller can begin again. */
export const NOT_UNDERSTOOD = '这一步没有完成，请再试一次。仍不成功，请重新打开软件';

/** The images of most products follow an image plan. An instruction for the plan of the product doesn't change them. */
export const IMAGES_FOLLOW_PLAN = '这些图片按图片规划制作，请在“商品图片”的图片规划里修改';

/** How far an offer is that waits for its turn. */
export const OFFER_WAITS = '等待生成方案';
/** A plan of an offer has failed twice in the same way. */
export const SAME_ERROR_AGAIN = '同一款商品同一错误已连续发生2次，请先排查；未重新发送模型请求';

/** Before the host of a paid image that can't be fetched from there unless the seller allows it. */
export const IF_TRUSTED = '如果可以信任 ';

/** A note of SKUs that would be the same without the 【】 in their specs. */
export const SPECS_KEPT = '去掉【】后会有重复的规格，已保留原规格';
/** What the page of an offer hasn't told, so that there can be no plan. The seller can't fill it in. */
export const UNREAD = {
  title: '没有读到标题，请打开货源重新采集',
  skus: '未读到 SKU',
  someSkus: 'SKU没有读全，请跳过这款，重新采集或换一款',
} as const;

/** What to do when files of the program are missing or were changed. It has no installer. */
export const UNPACK_AGAIN = '请关闭软件，把压缩包重新解压到原来的位置，再打开';

/** An offer has too many SKUs for a plan. */
export function excessSkus(active: number, most: number): string {
  return `当前保留 ${active} 个 SKU，需移出 ${active - most} 个后才能生成方案`;
}

/** A part of every message about a sidecar that has ended. Nobody knows then whether the request was carried out. */
export const SIDECAR_ENDED = '服务退出';

/** Shown in place of the original error when the user's proxy can't be reached. */
export const PROXY_ERROR_TEXT =
  '这台电脑设置了代理，但代理连不上。请打开加速器或 VPN，或到 Windows 设置 → 网络和 Internet → 代理里关闭"使用代理服务器"';
