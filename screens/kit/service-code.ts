/** What stands before the reason when an image service has refused something: its status, and its own code. */
const CODE = /((?:Seedream HTTP|即梦 HTTP|即梦没有返回任务编号，服务码)[^：]*)：/g;

export function withoutServiceCode(reason: string): string {
  return reason.replace(CODE, '');
}

/** Undefined when the reason has none. */
export function serviceCode(reason: string): string | undefined {
  return [...reason.matchAll(CODE)][0]?.[1];
}
