/*
 * Condenses the settings into one-line summaries, for each section and for the brief as a whole.
 * One helper cleans and joins the parts, so callers can pass empty or false values freely. Where
 * something required is missing, the summary also carries a message, which makes its section
 * unfold and show that message in place of the text.
 */
import {
  asksFor,
  type ImagePromptSettings,
  LEFT_OPEN,
  type LocalForm,
  OWN_WORDS,
  STYLE_LEFT_OPEN,
} from '../../../contract/images/image-prompt-form.ts';
import { typedSku } from '../../../contract/images/typed-sku-lines.ts';
import type { AskedText } from './texts.ts';

type Brief = ImagePromptSettings;

/** What a section holds, in one line. Empty when it holds nothing. */
export interface Summary {
  text: string;
  /** What the instruction can't be made without, and how to get it. */
  lacks?: string;
}

/**
 * Drops what is blank and turns line breaks into semicolons. A first part of two lines, "a" and
 * "b", then an empty one and " c " become "a；b · c".
 */
function joined(parts: (string | false | undefined)[]): string {
  return parts
    .map(part => (part || '').trim().replace(/\s*\n\s*/g, '；'))
    .filter(Boolean)
    .join(' · ');
}

export function productSummary(brief: Brief, local?: LocalForm): Summary {
  const { entry_mode, usage, problem, benefits, appearance, audience } = brief;
  // False for a planned product's SKU brief, which has no name field. The check below asks for a
  // string, so only a name that can be typed is reported as missing.
  const name = local ? local.name : entry_mode !== 'sku' && brief.name;
  const text = joined([name, benefits, appearance, audience, usage, problem]);
  if (typeof name === 'string' && !name.trim()) return { text, lacks: '请填写产品名称' };
  // A missing name is reported first, and the SKU lines are checked only once it is there.
  return { text, lacks: local && asksFor('sku', entry_mode) ? lackingSkus(local) : undefined };
}

function lackingSkus({ sku_text }: LocalForm): string | undefined {
  const lines = sku_text.split('\n').filter(line => line.trim());
  if (lines.length === 0) return '请填写SKU';
  // Blank lines are already gone, so the number counts SKUs, not lines of the field. With a blank
  // line between two SKUs, a fault in the second is reported as number 2.
  const incomplete = lines.findIndex(line => !typedSku(line).complete);
  return incomplete < 0 ? undefined : `第 ${incomplete + 1} 个SKU缺少规格或供货内容，中间用“｜”分开`;
}

export function skuSummary({ specifications, contents }: Brief): Summary {
  // An empty section isn't a gap: the text says that the SKUs come from the product's plan.
  return { text: joined([contents, specifications]) || '取自商品方案' };
}

export function textsSummary(brief: Brief, fields: readonly AskedText[]): Summary {
  return { text: joined(fields.map(field => brief[field])) };
}

export function sizesSummary(brief: Brief): Summary {
  return { text: joined([brief.platform, brief.format, ...sizes(brief)]) };
}

function sizes(brief: Brief): string[] {
  const { main_count, sku_count, include_detail, sets, entry_mode } = brief;
  // The kind is named only when several can appear together: "主图 5 张" in a brief for all, but "5
  // 张" in one for main images.
  const name = (kind: string) => (entry_mode === 'all' ? kind : '');
  return [
    ...(main_count > 0 ? [`${name('主图 ')}${main_count} 张`, `${brief.width} × ${brief.height}`] : []),
    ...(sku_count > 0
      ? [`每个SKU ${sku_count} 张`, `${brief.sku_width} × ${brief.sku_height}`, brief.sku_targets ?? '']
      : []),
    ...(include_detail
      ? [`${name('详情图 ')}${sets} 套`, `${brief.detail_width} × ${brief.detail_height}`]
      : []),
  ];
}

export function styleSummary(brief: Brief): Summary {
  const { color, sku_color, detail_color, entry_mode, display_types, stagger, angles } = brief;
  // A brief for all kinds shows only the main colours.
  const colors = { main: color, sku: sku_color, detail: detail_color, all: color }[entry_mode];
  // An open choice says nothing, and the entry for own words is only a switch for a text field.
  const chosen = [...display_types, ...stagger, ...angles].filter(
    choice => choice !== LEFT_OPEN && choice !== OWN_WORDS,
  );
  const text = joined([brief.style || STYLE_LEFT_OPEN, colors, chosen.join('、'), shownText(brief)]);
  // Only one gap is reported at a time, the price before the quantity text.
  if (brief.show_price === '是' && !brief.price_details) return { text, lacks: '请填写要展示的价格' };
  if (brief.quantity_mode === '指定文字' && !brief.quantity_text)
    return { text, lacks: '请填写指定的数量文字' };
  return { text };
}

/** What stands on the images beside their texts. A price that was typed long ago may be another one now. */
function shownText({ show_name, show_price, price_details }: Brief): string {
  const name = show_name === '是' && '写产品名称';
  return joined([name, show_price === '是' && `写价格“${(price_details ?? '').trim()}”`]);
}

/** The whole brief in one line. */
export function briefSummary(brief: Brief): string {
  const { format, platform, style, show_name, show_price } = brief;
  // Both answered with no gives "不写产品名称和价格", and one alone gives just its own name.
  const left = [show_name === '否' && '产品名称', show_price === '否' && '价格'].filter(Boolean);
  return joined([
    ...sizes(brief),
    ...[format, platform, style === STYLE_LEFT_OPEN ? '' : style],
    shownText(brief),
    left.length > 0 && `不写${left.join('和')}`,
  ]);
}
