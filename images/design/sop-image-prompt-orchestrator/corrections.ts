import type { ImageInProduction } from '../../../contract/images/planned-image.ts';
import { asList, isRecord } from '../../../contract/payload.ts';
import { factText } from '../../../contract/products/confirmed-facts.ts';
import { isSetting, strategyFor } from './image-kinds.ts';

/** What a second attempt has to change in the design of an image. */
export interface Repair {
  issues: string[];
  allowed_changes: string[];
  forbidden_changes: string[];
  required_design_changes: string[];
}

/** What an objection to an image is about, and what has to change then. */
const CHANGES: [about: RegExp, changes: string[]][] = [
  [
    /generic|catalog|目录|居中|普通产品照|template|模板|重复|role|用途|角色/,
    ['framework', 'camera', 'pte', 'evidence'],
  ],
  [/camera|镜头|角度|构图|layout|布局|topology|套版/, ['framework', 'camera']],
  [/pte|product.?text.?evidence|证据|evidence|主体.*文字|文字.*主体/, ['pte', 'evidence']],
  [/text|文字|标题|层级|hierarchy/, ['text_hierarchy']],
  [/suite|visual.?dna|风格|色彩|光线|背景/, ['suite_style']],
];
const OTHER_CHANGES = ['framework', 'camera', 'pte', 'evidence'];

/** Undefined for a first attempt. */
export function repairFor(slot: ImageInProduction): Repair | undefined {
  const issues = texts(slot.retry_issues);
  if (issues.length === 0) return;
  const { change_contract: contract = {} } = slot;
  const objections = issues.join('；').toLowerCase();
  const isTextless = slot.recipe?.design?.allowed_text_exact.length === 0;
  const changes = [
    ...texts(contract.required_design_changes),
    ...CHANGES.flatMap(([about, names]) => (about.test(objections) ? names : [])),
  ].filter(change => !isTextless || change !== 'text_hierarchy');
  return {
    issues,
    allowed_changes: texts(contract.allowed_changes),
    forbidden_changes: texts(contract.forbidden_changes),
    required_design_changes: [...new Set(changes.length > 0 ? changes : OTHER_CHANGES)],
  };
}

/**
 * The same in words. Empty for a first attempt. Issues that don't fit are left out: what is still wrong then comes back
 * with the next check.
 */
export function correctionFor(
  slot: ImageInProduction,
  fits: (correction: string) => boolean = () => true,
): string {
  const repair = repairFor(slot);
  if (!repair) return '';
  const { issues, allowed_changes: allowed, forbidden_changes: forbidden } = repair;
  // A setting is painted anew, and its first prompt says already what must not be on it.
  const isPlace = isSetting(strategyFor(slot));
  const limits = isPlace
    ? []
    : [
        ...(allowed.length > 0 ? [`只允许修改：${allowed.join('、')}`] : []),
        ...(forbidden.length > 0 ? [`不得改动：${forbidden.join('、')}`] : []),
      ];
  const correction = (told: string[]) => `上一次成图有问题，本次修正：${[...told, ...limits].join('；')}。`;
  const fitting: string[] = [];
  for (const issue of issues) if (fits(correction([...fitting, issue]))) fitting.push(issue);
  if (isPlace && fitting.length === 0) return '';
  return correction(fitting.length > 0 ? fitting : issues);
}

/** Each once: an image is checked part by part, and every part may be told the same. */
function texts(values: unknown): string[] {
  const told = asList(values).map(value =>
    factText(isRecord(value) ? (value.reason ?? value.message) : value).replace(/[。；]+$/, ''),
  );
  return [...new Set(told)].filter(text => text !== '');
}
