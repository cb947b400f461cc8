/*
 * Recognizes three kinds of Feishu failure in a text: refused access, a wrong app secret and a
 * wrong link. The kind is judged without the quoted parts, while `raw` keeps the whole text except
 * its secrets.
 */
import { maskSecrets } from '../../contract/mask-secrets.ts';
import { withoutQuotes } from '../../contract/unclear-failures.ts';

export interface FeishuErrorClass {
  /** What to tell the user; null when this is no Feishu failure of a known kind. */
  message: string | null;
  /** The whole failure text without its secrets. */
  raw: string;
}

const FEISHU_NO_ACCESS =
  '飞书应用没有访问权限。请在飞书开放平台为应用开通多维表格权限，并把应用加入该多维表格后重试。';
const FEISHU_WRONG_SECRET = '飞书 App Secret 不正确。请到设置 → 飞书连接，重新填写后重试。';
const FEISHU_WRONG_LINK = '飞书链接无效。请到设置 → 飞书连接，检查多维表格链接或应用地址后重试。';

const ACCESS_REFUSED = /access denied|permission denied|forbidden|unauthorized/i;
/**
 * No digit may stand on either side, so "code 21001" matches and "1210015" doesn't.
 */
const ACCESS_REFUSED_CODE = /(?<!\d)21001(?!\d)/;
const WRONG_SECRET =
  /(?:invalid|incorrect|wrong|malformed)[\s_-]*app[\s_-]*secret|app[\s_-]*secret.{0,40}?(?:invalid|incorrect|wrong)/i;
const WRONG_LINK =
  /(?:invalid|malformed|bad)[\s_-]*(?:url|uri|link)|(?:url|uri|link).{0,30}?(?:invalid|malformed|bad)/i;

export function classifyFeishuError(failure: unknown): FeishuErrorClass {
  const text = String(failure ?? '');
  return { message: feishuMessage(withoutQuotes(text)), raw: maskSecrets(text) };
}

function feishuMessage(text: string): string | null {
  const feishu = /飞书|feishu|lark/i.test(text);
  // The code is enough by itself, but the English words could come from any service and count only
  // beside a mention of Feishu. The first kind that matches wins.
  if (ACCESS_REFUSED_CODE.test(text) || (feishu && ACCESS_REFUSED.test(text))) return FEISHU_NO_ACCESS;
  if (feishu && WRONG_SECRET.test(text)) return FEISHU_WRONG_SECRET;
  if (feishu && WRONG_LINK.test(text)) return FEISHU_WRONG_LINK;
  return null;
}
