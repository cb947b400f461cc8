import { KEY_REFUSED, SERVICE_BUSY } from '../../../contract/images/single-image.ts';

/** After these answers, the service has refused the request for certain, and charges nothing. */
export const COSTS_NOTHING = [400, 401, 403, 404, 422];

/** Its name takes this place. One-click images need several models, and the seller may have opened only some of them. */
const MODEL = '{model}';

/** What the seller can do about a refusal: by the service's own code, or else by the status. */
const REMEDIES: [code: RegExp, hint: string][] = [
  [
    /NotOpen|InvalidEndpointOrModel/,
    `${KEY_REFUSED}：模型“${MODEL}”还没有开通，请在火山方舟控制台的“开通管理”中开通`,
  ],
  [/Overdue/, `${KEY_REFUSED}：账号已欠费，请到火山方舟充值`],
  [/Sensitive| 50[45]1\d$/, '图片或文字没有通过图片服务的审核，请更换图片或修改文字'],
];
const HINTS: Record<number, string> = {
  401: `${KEY_REFUSED}，请更换密钥`,
  403: `${KEY_REFUSED}，请核对模型访问权限`,
  429: SERVICE_BUSY,
};

/** What the seller reads when the service has refused a request. */
export function refusalText(refusal: string, http_status: number, model: string): string {
  const [, remedy] = REMEDIES.find(([code]) => code.test(refusal)) ?? [];
  const hint = remedy?.replace(MODEL, model) ?? HINTS[http_status] ?? '请核对图片和图片渠道的设置';
  return `${refusal}：${hint}`;
}
