import { ADVERTISING_REGULATOR } from '../service-addresses.ts';

const LAW = '中华人民共和国广告法（2021修正）第九条第三项';

/** Words that the advertising law forbids in every listing. In a plan, the seller is asked about each. */
export const ADVERTISING_LAW_RULES: ReadonlyMap<string, { rule_id: string; rule_source: string }> = new Map([
  ['国家级', { rule_id: 'ad_law_9_3_national', rule_source: LAW }],
  ['最高级', { rule_id: 'ad_law_9_3_superlative', rule_source: `${LAW} ${ADVERTISING_REGULATOR}` }],
  ['最佳', { rule_id: 'ad_law_9_3_best', rule_source: LAW }],
]);

/** Words that promise more than anybody can keep. They never stand on an image. */
export const EXTREME = /全网最低价?|最强|顶级|零风险|无敌|绝无仅有|百分百有效|100%有效|绝对安全/;

const ANY_FORBIDDEN = new RegExp([EXTREME.source, ...ADVERTISING_LAW_RULES.keys()].join('|'), 'g');

/** What is left of a text that will stand on an image. Nobody could use a paid image with one of these words. */
export function withoutForbidden(text: string): string {
  return text.replaceAll(ANY_FORBIDDEN, '').trim();
}

/** The first word in a text that must not stand on an image. */
export function forbiddenWordIn(text: string): string | undefined {
  return text.match(ANY_FORBIDDEN)?.[0];
}

/** Words that must not stand in a listing. */
export interface RuleWords {
  banned: string[];
  illegal: string[];
  /** Where the words apply. */
  scope: string[];
  /** For the seller. */
  notice: string;
}

/** A word that was found in a text of a plan. */
export interface RuleHit {
  /** Changes with the text. */
  id: string;
  field: 'title' | 'selling_points' | 'description' | 'audiences' | 'images' | 'sku_copy';
  /** Which entry of the field: its position, or its id. */
  ref: string;
  /** The text's name, for the seller. */
  label: string;
  word: string;
  kind: 'advertising_law' | 'illegal' | 'banned';
  /** A blocking one has to be removed or confirmed. */
  severity: 'blocking' | 'warning';
  /** The next three are only in a hit that the law names. */
  rule_id?: string;
  rule_source?: string;
  rule_guidance?: string;
  /** The text, shortened. */
  text: string;
}
