import type { NamedImagePlan } from '../../../contract/images/saved-plans.ts';
import { isFilled } from '../../../contract/payload.ts';
import type { PreparationRecord } from '../../../contract/products/preparation.ts';
import { Refusal } from '../../../platform/refusal.ts';

/** What the seller or a local client says about a version. */

export const PLAN_NAME_MAX = 80;
const DESCRIPTION_MAX = 1000;
const FIRST_NAME = '当前图片规划';

export function planName(value: unknown): string {
  if (!isFilled(value)) throw new Refusal('请填写规划名称', { code: 'image_plan_name_required' });
  return within(value, PLAN_NAME_MAX).trim();
}

/** The name of a version that the seller hasn't named: that of the one before, with the next free number. */
export function nextName({ image_plans = [] }: PreparationRecord, before?: NamedImagePlan): string {
  if (!before) return FIRST_NAME;
  const names = new Set(image_plans.map(({ plan_name }) => plan_name));
  const [, name = before.plan_name, number = '1'] = /^(.+) (\d{1,3})$/.exec(before.plan_name) ?? [];
  for (let next = Number(number) + 1; ; next++) {
    const numbered = `${name.slice(0, PLAN_NAME_MAX - 5)} ${next}`;
    if (!names.has(numbered)) return numbered;
  }
}

export function planDescription(value: unknown = ''): string {
  if (typeof value !== 'string')
    throw new Refusal('规划说明必须是文字，请重新填写', { code: 'image_plan_description_invalid' });
  return within(value, DESCRIPTION_MAX).trim();
}

/** The client's name for a request, by which a repeated one is found. */
export function operationId(value: unknown): string {
  if (typeof value !== 'string' || !/^[-\w]{1,120}$/.test(value))
    throw new Refusal('图片规划没有保存，请关闭这个窗口，再另存一次', {
      code: 'image_plan_operation_invalid',
    });
  return value;
}

/** Only designed images can be asked for. Undefined when the version stays as it is. */
export function systemVersion(value: unknown): 2 | undefined {
  if (value !== undefined && value !== 2)
    throw new Refusal('图片规划没有保存，请重新打开这个商品，再试一次', {
      code: 'image_plan_version_invalid',
    });
  return value;
}

function within(text: string, most: number): string {
  if (text.length > most)
    throw new Refusal(`规划名称或说明不能超过${most}字`, { code: 'image_plan_text_limit' });
  return text;
}
