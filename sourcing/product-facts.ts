import {
  attributeName,
  brandOf,
  isBrand,
  isQualification,
} from '../contract/sourcing/brand-and-certificate.ts';
import type { OfferExtract } from '../contract/sourcing/offers.ts';
import type { SourcingPreview } from '../contract/sourcing/preview.ts';
import type { TemplateOrder } from '../contract/sourcing/records.ts';
import { PRODUCT_NAME } from './product-name.ts';

/** What suppliers tell other traders would mislead in a listing. In the plan, the seller can remove other facts. */
const FOR_TRADERS =
  /下游|销售|跨境|外贸|贸易|授权|代理|加盟|厂家|联系|定制|加工方式|logo|货号|货源|库存|[发出供订现]货|代发|起[订批]|混批|发票|价格|计量单位/i;

/** What the template says of the product, with what the seller has confirmed. */
export function templateFacts(
  preview: Pick<SourcingPreview, 'source' | 'brand_adopted' | 'qualification_adopted'>,
): Pick<TemplateOrder, 'brand' | 'brand_adopted' | 'facts'> {
  const { source, brand_adopted, qualification_adopted } = preview;
  const differing = differingSpecs(source);
  const facts = source.attributes.map(attribute => {
    const field = attributeName(attribute);
    const adopted = isBrand(attribute)
      ? brand_adopted
      : isQualification(attribute)
        ? qualification_adopted
        : !FOR_TRADERS.test(field) && !PRODUCT_NAME.test(field) && !differing.has(specName(field));
    return { field, value: attribute.value.trim(), adopted: adopted && attribute.value.trim() !== '' };
  });
  return { brand: brandOf(source)?.value.trim() ?? '', brand_adopted, facts };
}

/**
 * The names of what the SKUs differ in, such as their colours. An attribute of that name holds for some of them only, and
 * goes on naming those that the seller has taken out.
 */
function differingSpecs({ skus }: Pick<OfferExtract, 'skus'>): Set<string> {
  const values = Map.groupBy(
    skus.flatMap(({ specs }) => specs),
    ({ name }) => specName(name ?? ''),
  );
  const names = [...values].filter(([, same]) => new Set(same.map(({ value }) => value)).size > 1);
  return new Set(names.map(([name]) => name));
}

/** “净含量(规格)” is “净含量”. */
function specName(name: string): string {
  return name.replace(/[(（].*$/, '').trim();
}
