/** What stands before the reason when an image service has refused something: its status, and its own code. */
const CODE = /(Seedream HTTP[^：]*)：/g;

export function withoutServiceCode(reason: string): string {
  return reason.replace(CODE, '');
}

/** Undefined when the reason has none. */
export function serviceCode(reason: string): string | undefined {
  return [...reason.matchAll(CODE)][0]?.[1];
}

/** What the seller reads when the channel isn't their own: they can change neither its key nor its balance. */
export const BUILTIN_KEY_REFUSED = '软件自带的密钥被拒绝，请联系提供软件的人。';
export const BUILTIN_BUSY = '软件自带的图片服务太忙，请稍后再试。';
