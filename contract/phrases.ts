/** Sentences that one side sends and another side tests for. They are written only here. */

/** The Feishu connection is missing: stores and tasks can't be read. */
export const SETUP_REQUIRED_PHRASE = '请先完成飞书连接设置';
/** What the check of the Feishu tables says then. */
export const NO_TABLES_YET = '还没有连接飞书表格，不用检查';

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

/** A page has sent what makes no sense. Nobody but the seller can begin again. */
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
/** The page of an offer hasn't told its SKUs, or not all of them. The seller can't fill them in. */
export const UNREAD_SKUS = { all: '未读到 SKU', some: 'SKU没有读全，请跳过这款，重新采集或换一款' } as const;

/** An offer has too many SKUs for a plan. */
export function excessSkus(active: number, most: number): string {
  return `当前保留 ${active} 个 SKU，需移出 ${active - most} 个后才能生成方案`;
}

/** A part of every message about a sidecar that has ended. Nobody knows then whether the request was carried out. */
export const SIDECAR_ENDED = '服务退出';

/** Shown in place of the original error when the user's proxy can't be reached. */
export const PROXY_ERROR_TEXT =
  '这台电脑设置了代理，但代理连不上。请打开加速器或 VPN，或到 Windows 设置 → 网络和 Internet → 代理里关闭"使用代理服务器"';

const NO_USE_TO_REPEAT = '如果都不是，软件还读不了这个页面';

/** Refusals that other programs know in these words, with what the seller reads instead. */
const FIXED_REFUSALS = new Map([
  [SAME_ERROR_AGAIN, '同一个错误连续发生了两次，所以没有再请求模型。请按上次的原因修改这款商品，再重新生成'],
  ['SKU dimensions are incomplete', '还没有SKU，或没有选择“规格一名称”，请到“商品文案”补齐'],
  ['SKU dimensions exceed current platform category rule', '规格类型比这个类目允许的多，请减少规格类型'],
  [
    'Duplicate SKU specification combination',
    '有SKU的规格完全相同，请到“商品文案”修改规格，或选择“规格二名称”',
  ],
  ['Specification type is not in current platform options', '规格名称不在平台规格类型中，请重新选择规格名称'],
  [
    'SKU platform rule does not match current store/category',
    '店铺或类目有改动，请重新读取平台规则，再更新SKU规格方案',
  ],
  ['SKU facts changed since this plan version', 'SKU的规格、编码、售价、库存或图片有改动，请更新SKU规格方案'],
  [
    'AI specification names do not match current dimensions',
    '生成的规格名称与当前规格不一致，请重新生成规格名称',
  ],
  [
    '原请求已由其他执行方接单，请继续原执行方，不重复生成',
    '这些图片已经用另一个渠道或程序开始制作。请在那里继续，以免重复付费',
  ],
  [
    'V2图片计划当前只支持国内Ark Seedream 5.0 Flash',
    '这个图片渠道做不了整套图片，请改用火山方舟 Seedream 5.0 Flash 的渠道',
  ],
  [
    '当前未配置可看图模型，保留成品等待图文复核',
    '没有能看图的AI模型，图片还没有检查。有了模型再继续，做好的图片都保留着',
  ],
  ['套图复核未能定位具体失败图片槽，请人工核对整套图片', '检查没有指出是哪几张，请自己核对整套图片'],
  ['系统内置渠道没有密钥，没有提交请求', '软件自带的图片渠道还没有密钥'],
  ['provider图片URL域名未获准', '图片已付费，但它所在的域名还没有获准'],
  ['上次识别结果未知，请刷新后人工确认或重新发起', '上次识别的结果没有收到，可能已经扣费'],
  ['标题已由其他生产方接单', '标题正由另一个程序制作，请等它完成'],
  [
    '商品读取或账号退出正在进行，请稍候',
    '商品窗口正在读取另一个商品，或正在退出账号。请等它完成，或关闭商品窗口',
  ],
  ['商品页连接中断或加载超时，请查看读取窗口后重新读取', '商品页没有打开。请检查网络，再读取一次'],
  ['当前页面与请求商品不一致，请重新打开商品链接', '商品窗口里是另一个商品，请再读取一次'],
  ['商品页面发生变化，请重新读取；原资料未修改', '读取时，商品窗口换了页面。请再读取一次'],
  ['规格读取超时，已保留页面，请重新读取', '读取规格用了太久，已停止。请再读取一次'],
  [
    '未能唯一确认商品规格入口，请手动展开规格面板后重新读取；原资料未修改',
    '没有找到选规格的按钮。请在商品窗口点开规格，再读取一次',
  ],
  [
    '动态商品页已识别，但规格面板未展开，请在读取窗口展开规格后重新读取',
    '规格没有打开。请在商品窗口点开规格，再读取一次',
  ],
  ['动态商品规格结构无法完整确认，已保留页面；原资料未修改', '软件读不了这个商品的规格，例如规格超过两组'],
  ['来源SKU数量超过100，未导入，请人工整理', '这个商品的SKU超过 100 个，软件读不了'],
  ['规格面板已关闭，请重新读取', '读取时，商品窗口里的规格关上了。请再读取一次'],
  ['读取期间规格选项发生变化，已停止，原资料未修改', '读取时，商品的规格有变化。请再读取一次'],
  [
    '部分规格组合不可选，无法确认完整SKU，请在读取窗口核对；原资料未修改',
    '有的SKU不能选，可能已售罄，所以读不到价格',
  ],
  [
    '规格组合或对应价格未稳定，已保留页面，请核对后重新读取；未使用主页展示价代填',
    '商品页上的价格一直在变，读不准。请稍后再读取一次',
  ],
  ['商品页面数据过大', '这个商品的页面太大，软件读不了'],
  ['结构诊断已保存到本机，等待维护修复；无需反复读取', NO_USE_TO_REPEAT],
  ['诊断未保存，请联系维护人员检查日志目录', NO_USE_TO_REPEAT],
  [
    '当前商品未读取，请核对登录、验证或商品页面结构',
    '没有读到这个商品。请打开货源，看它是否需要登录或已下架',
  ],
  ['商品预览已失效，请从采集记录重新打开', '这款商品已经关闭，请从“采集历史”重新打开'],
  ['图片为空或超过20MB', '这个文件是空的，或超过 20 MB。请换一张图片'],
  ['仅支持真实JPEG、PNG、WebP图片', '这个文件不是 JPG、PNG 或 WebP 图片，请换一张'],
  [
    '最终规格超出用户暂定/适用来源规则，或包含已知禁止项；未应用，保留原规格事实',
    '改后会有规格文字太长，或包含禁止内容，所以没有修改',
  ],
  ['最终规格超出用户暂定30字', '改后会有规格文字超过 30 个字，所以没有修改'],
  ['每级规格不得超过30个Unicode字符', '规格文字最多 30 个字'],
  ['原方案缺少已保存的模板行对应，请打开预览核对', '原方案里的SKU和这里对不上，请打开原方案核对'],
  ['原方案模板行对应不唯一，请核对原方案', '原方案里有重复的SKU，请打开原方案核对'],
  ['原确认的 SKU 对应重复，请核对', '原方案里有重复的SKU，请打开原方案核对'],
  [
    '修改后的 SKU 在原方案没有对应行，请核对原组合装或规格设置',
    '原方案里没有改动后的SKU。请改回组合装设置，或打开原方案补上',
  ],
  ['原商品方案未回读 SKU 模板，不能生成', '原方案里没有SKU，请打开原方案核对'],
]);

/** A refusal as the seller reads it. */
export function sellerText(message: string): string {
  const [action, measured] = message.split(NOT_CLICKABLE);
  if (measured) return `${action}没有成功。请在商品窗口关掉挡住它的内容，再读取一次`;
  const sentences = message.split('。');
  return sentences.map(sentence => FIXED_REFUSALS.get(sentence) ?? sentence).join('。');
}

const IN_DOUBT = new RegExp(`未知|待核对|未结清|超时|timeout|timed out|unknown|${SIDECAR_ENDED}`, 'i');

/** Whether the work may have been done in spite of the failure. Somebody has to check that before it is repeated. */
export function leavesDoubt(failure: string): boolean {
  return IN_DOUBT.test(withoutQuotes(failure));
}

/** What a message says itself. The names and texts that it quotes are the seller's, and can contain any word. */
export function withoutQuotes(message: string): string {
  const rest = message.replace(/“[^“”]*”/g, '');
  // A quoted text may have quotation marks of its own.
  return rest === message ? rest : withoutQuotes(rest);
}
