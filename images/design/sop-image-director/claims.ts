import type {
  ClaimClass,
  ClaimSource,
  EvidenceBinding,
  EvidenceMode,
} from '../../../contract/images/designs.ts';
import type { ImageFact, ImageRole, SellingPoint } from '../../../contract/images/planned-image.ts';
import { factText } from '../../../contract/products/confirmed-facts.ts';
import { factPieces } from '../../../contract/products/fact-pieces.ts';

/** Before a word that doesn't hold. */
const NOT = '[免不勿无非未]|无[需须]|不[用可能要]|不需要|不具备|不支持|没有|禁止';
const PERFORMANCE = /防水|防潮|高粘|粘性|承重|耐温|耐久|不伤墙|无痕固定|牢固/;
const HARD_FACT =
  /品牌|型号|认证|测试|承重|包装|清单|规格|尺寸|容量|兼容|适配|数值|厘米|毫米|公斤|kg|mm|百分|倍/;
const STATE = /无痕|残胶|不伤墙/;
/** "可裁剪" and "按长度剪". Clothes have a cut, too ("立体裁剪"), but nobody cuts them. */
export const CUT = '(?<=[一可意由己手度码需])裁?剪';
const ACTION = done(`${CUT}|撕下|粘贴|贴附|安装|使用(?!寿命|年限|说明|场景|范围)`);

/** Finds a verb, but not in "免安装", which speaks of something that nobody has to do. */
export function done(verbs: string): RegExp {
  return new RegExp(`(?<!${NOT})(?:${verbs})`);
}

/** What the buyer has to see done, as far as the text names it. */
export function actionIn(text: string): string | undefined {
  return ACTION.exec(text)?.[0];
}

/** The facts that a selling point names. */
export function factsBehind({ fact_ids }: SellingPoint, facts: ImageFact[]): ImageFact[] {
  return facts.filter(({ id }) => fact_ids?.includes(id));
}

/** Whether the facts that a selling point names support it. Points without a hard claim need no more than the fact. */
export function isSupported(point: SellingPoint, facts: ImageFact[]): boolean {
  const claim = factText(point.text);
  const named = factsBehind(point, facts);
  if (claim === '' || named.length === 0) return false;
  if (!PERFORMANCE.test(claim) && !HARD_FACT.test(claim)) return true;
  const values = named.map(({ value }) => factText(value)).filter(value => value !== '');
  return (
    values.some(value => states(value, claim)) ||
    factPieces(claim)
      .flatMap(piece => piece.split('、'))
      .every(piece => values.some(value => states(value, piece) || states(piece, value)))
  );
}

/** Whether a text holds another one. "不防水" doesn't state "防水", and neither does "15公斤" state "5公斤". */
function states(text: string, part: string): boolean {
  const around = text.split(part);
  return around.slice(1).some((after, index) => {
    const before = around[index] ?? '';
    const isNegated = new RegExp(`(?:${NOT})$`).test(before);
    const isCutNumber = /[\d.]$/.test(before) ? /^\d/.test(part) : /\d$/.test(part) && /^[\d.]/.test(after);
    return !isNegated && !isCutNumber;
  });
}

export interface Claim {
  claim_class: ClaimClass;
  claim_source: ClaimSource[];
  evidence_mode: EvidenceMode;
  evidence_binding: EvidenceBinding[];
}

/** Ties the first text on an image to the facts behind it. */
export function claimContract(role: ImageRole, text: string, facts: ImageFact[], isPoint: boolean): Claim {
  const evidence_mode = evidenceMode(role, text);
  const relation = relationOf(role, text);
  const claim_source = facts.map(
    ({ id, field, value, structured = null }): ClaimSource => ({
      fact_id: id,
      field,
      value,
      structured,
      source_kind: 'confirmed_product_fact',
      ...(text !== '' &&
        factText(value).includes(text) &&
        ({ selected_text: text } satisfies Partial<ClaimSource>)),
    }),
  );
  return {
    claim_class: claimClass(role, text, isPoint),
    claim_source,
    evidence_mode,
    evidence_binding: claim_source.map(source => ({ ...source, mode: evidence_mode, relation })),
  };
}

function evidenceMode(role: ImageRole, text: string): EvidenceMode {
  if (PERFORMANCE.test(text)) return 'performance_demonstration';
  if (role === 'package') return 'package/content';
  if (role === 'comparison' || STATE.test(text)) return 'comparison/state';
  if (role === 'usage') return 'use_relationship';
  if (role === 'dimensions' || role === 'specification' || role === 'sku') return 'dimension/spec';
  if (role === 'steps' || actionIn(text)) return 'step_sequence';
  if (role === 'material') return 'material_macro';
  return 'product_detail';
}

function claimClass(role: ImageRole, text: string, isPoint: boolean): ClaimClass {
  if (PERFORMANCE.test(text)) return 'hard_performance_claim';
  if (isPoint || role === 'benefit' || role === 'usage' || role === 'steps') return 'supported_benefit';
  return 'creative_marketing_copy';
}

function relationOf(role: ImageRole, text: string): EvidenceBinding['relation'] {
  if (role === 'usage' || role === 'steps') return { action: '商品按真实用法用着', contact_required: true };
  if (role === 'material') return { action: 'show_confirmed_material_or_surface' };
  if (PERFORMANCE.test(text)) return { action: '只拍实物上看得见的依据，不演测试' };
  return { action: '文字说的和画面里的商品对得上' };
}
