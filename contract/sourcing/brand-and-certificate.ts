import type { OfferExtract } from './offers.ts';

type Attribute = OfferExtract['attributes'][number];

/** With these, suppliers say that there is none. */
const NONE = /^(?:|无|没有|否|不是|其他|其它|other|暂无|不详|无品牌|[无白]牌|oem|odm|-+|\/)$/i;

/** The brand that an offer names. The seller has to know that they may use it. */
export function brandOf({ attributes }: Pick<OfferExtract, 'attributes'>): Attribute | undefined {
  return attributes.find(attribute => isBrand(attribute) && !NONE.test(attribute.value.trim()));
}

/** A certificate that an offer names. "有可授权的自有品牌" is about the supplier. */
export function qualificationOf({ attributes }: Pick<OfferExtract, 'attributes'>): Attribute | undefined {
  return attributes.find(attribute => isQualification(attribute) && !NONE.test(attribute.value.trim()));
}

export function isBrand(attribute: Attribute): boolean {
  return /^(?:(?:商品|产品)?品牌(?:名称?)?|商标)$/.test(attributeName(attribute));
}

export function isQualification(attribute: Attribute): boolean {
  const name = attributeName(attribute);
  return /资质|营业执照|授权|证书|许可证|注册证|认证|备案|批准文号/.test(name) && !/可授权/.test(name);
}

/** Pages often write a colon after the name. */
export function attributeName({ name }: Attribute): string {
  return name.trim().replace(/\s*[:：]$/, '');
}
