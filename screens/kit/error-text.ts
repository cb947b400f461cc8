import { maskSecrets } from '../../contract/mask-secrets.ts';
import { PROXY_ERROR_TEXT, SIDECAR_ENDED } from '../../contract/recognized-messages.ts';
import { sellerText } from '../../contract/seller-texts/index.ts';
import { withoutQuotes } from '../../contract/unclear-failures.ts';
import { classifyFeishuError } from './feishu-errors.ts';
import { fieldLabel, isChinese, knownFieldLabel } from './labels.ts';
import { failureText, reportUiError } from './ui-report.ts';

export { maskSecrets as redactSecrets } from '../../contract/mask-secrets.ts';
export { classifyFeishuError, type FeishuErrorClass } from './feishu-errors.ts';

export interface ErrorLineGroups {
  items: string[];
  /** The same lines. When several SKUs have the same error, there is one line for all of them. */
  groups: string[];
}

const TIMEOUT_HINT = '操作超时，请查看运行记录并核对后重试。';
const NETWORK_HINT = '网络连接失败，请检查网络后重试。';
const ENDED_HINT = '软件中断过一次，结果未知：这一步可能已经完成。请先核对，再决定是否重试。';
const TOO_OLD_HINT = '连接店铺的程序版本较旧，还不会这一步。请先更新它，再试一次。';
const GENERAL_HINT = '操作没有完成，请稍后重试；仍不成功，请重新打开软件。';

const PROXY_FAILURE =
  /ERR_PROXY_CONNECTION_(?:FAILED|REFUSED)|ERR_TUNNEL_CONNECTION_FAILED|\bproxy\b.{0,80}?(?:connect|refus|unreach|fail)|connect.{0,80}?\bproxy\b/i;

/** The sidecar can be older than the pages. */
const UNKNOWN_COMMAND = /不支持的命令：[a-z]+\.\w+$/;
const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:Error: )?/;
const SKU_FIELD = /skus(?:\[(\d+)\]|\.(\d+))\.(value1|value2|stock|price|code|image)\b/g;
const BARE_FIELD =
  /\b(?:source_specification_description|source_specification_name|cost_display_yuan|value1|value2)(?=[:：\s]|$)/g;

const SKU_LINE = /^第(\d+)条SKU的([^：:]+)[：:]([\s\S]*)$/;
const LINE_KEY = /^([a-z][a-z0-9_]*)[:：]/;
const LONGEST_GROUPED_TEXT = 500;

/** Turns a failure, or the text of one, into what the user reads. */
export function userErrorText(failure: unknown): string {
  const text = failureText(failure);
  const feishu = classifyFeishuError(text).message;
  if (feishu) return feishu;
  if (PROXY_FAILURE.test(withoutQuotes(text))) {
    reportUiError('网络提示', text);
    return PROXY_ERROR_TEXT;
  }
  // When the sidecar couldn't start, its own message is shown.
  if (text.includes(`${SIDECAR_ENDED}(`)) return ENDED_HINT;
  if (UNKNOWN_COMMAND.test(text)) return TOO_OLD_HINT;
  const shown = sellerText(text.replace(BRIDGE_PREFIX, '').replace(/^Error: /, ''))
    .replace(SKU_FIELD, (_, bracketed, dotted, field) => {
      return `第${Number(bracketed ?? dotted) + 1}条SKU的${fieldLabel(field)}`;
    })
    .replace(BARE_FIELD, field => fieldLabel(field));
  if (shown === '' || isChinese(shown)) return maskSecrets(shown);
  if (/timeout|timed out/i.test(shown)) return TIMEOUT_HINT;
  if (/network|fetch|ECONN/i.test(shown)) return NETWORK_HINT;
  return GENERAL_HINT;
}

/** The same for something that could not be read. `retryText` is the name of the button that reads it again. */
export function readErrorText(failure: unknown, retryText = '重新读取'): string {
  const text = userErrorText(failure);
  return text === GENERAL_HINT ? `内容没有改动。请${retryText}；仍不成功，请重新打开软件。` : text;
}

/**
 * `input` is a text with several lines or a list. An item of the list is a text, or an object with a field and its
 * message.
 */
export function groupErrorLines(input: unknown): ErrorLineGroups {
  // Some refusals have a “；” of their own.
  const members = Array.isArray(input) ? input : sellerText(String(input ?? '')).split(/[；\r\n]+/);
  const items = members.filter(Boolean).map(errorLine).filter(Boolean);

  const groups = new Map<string, { line: string; skus: Set<string> }>();
  for (const line of items) {
    const [, sku, label, message] = SKU_LINE.exec(line) ?? [];
    const key = sku ? `${label}：${message}` : line;
    const group = groups.get(key) ?? { line, skus: new Set() };
    if (sku) group.skus.add(sku);
    groups.set(key, group);
  }
  return {
    items,
    groups: [...groups].map(([key, { line, skus }]) => (skus.size > 1 ? `${skus.size}条SKU的${key}` : line)),
  };
}

function errorLine(member: unknown): string {
  if (typeof member === 'object' && member !== null) {
    const { field, message } = member as { field?: unknown; message?: unknown };
    return groupErrorLines(`${field ?? ''}：${message ?? ''}`).items[0] ?? '';
  }
  return userErrorText(String(member).trim()).replace(LINE_KEY, (prefix, key: string) => {
    const label = knownFieldLabel(key);
    return label ? `${label}：` : prefix;
  });
}

/** The groups in one line, short enough for a notice. */
export function groupedErrorText(input: unknown): string {
  const text = groupErrorLines(input).groups.join('；');
  return text.length > LONGEST_GROUPED_TEXT ? `${text.slice(0, LONGEST_GROUPED_TEXT - 1)}…` : text;
}
