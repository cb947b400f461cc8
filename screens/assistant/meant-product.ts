import type { JobView } from '../../contract/products/listing-jobs.ts';
import { productName } from '../plan/products.ts';
import { isSkuCopyInstruction, productInstructionScope } from '../plan/rewrite-scope.ts';

const OPEN_PRODUCT = /当前商品|当前任务|这[款个]|本款|当前\s*(?:SKU|规格)/i;
const BEGINS_WITH_SKUS = /^(?:请|帮我|请帮我)?\s*(?:(?:优化|修改|改写)\s*(?:一下)?\s*)?(?:SKU|规格)/i;
const BEGINS_WITH_PART =
  /^(?:请|帮我|请帮我)?\s*(?:只|仅)?(?:修改|改|优化|调整|重做)(?:一下)?\s*(?:第[一二三四五六七八九十\d]+张)?(?:标题|主图|详情图?|SKU图|图)/i;

const NEW_TEXT = /改成|改为|换成|换为|加上|标题(?:为|[:：])/;

const WHICH_PRODUCT =
  '请写明是“商品方案”里的哪个商品，名称要写全。要改当前商品，请加上“本款”，例如“修改本款标题”。';
const NONE_OPEN = '还没有当前商品。请先在“商品方案”里选择或录入一个商品，再说一次。';
const SEVERAL = '有几个商品都叫这个名称。请先在“商品方案”里打开要改的那个，再说一次。';

/**
 * The product whose plan an instruction is about: the one that it names first, or else the open one. Fails with what the seller
 * can do when there is none.
 */
export function meantProduct(text: string, products: readonly JobView[], openId: string | null): JobView {
  const [only] = products.length === 1 ? products : [];
  const open = openId ? products.find(({ id }) => id === openId) : only;
  // What follows is the seller's new text, which can contain the name of another product.
  const [before = ''] = text.toLowerCase().split(NEW_TEXT);
  const place = (product: JobView) => before.indexOf(productName(product).toLowerCase());
  const first = Math.min(...products.map(place).filter(place => place >= 0));
  const named = products.filter(product => place(product) === first);
  // “保鲜盒” is a part of “保鲜盒三件套”.
  const longest = Math.max(...named.map(product => productName(product).length));
  const meant = named.filter(product => productName(product).length === longest);
  const openFirst = OPEN_PRODUCT.exec(text)?.index ?? Infinity;
  if (meant.length > 0 && first < openFirst) {
    const [product] = open && meant.includes(open) ? [open] : meant;
    if (!product || (meant.length > 1 && product !== open)) throw new Error(SEVERAL);
    return product;
  }
  if (products.length > 0 && !meansOpenProduct(text)) throw new Error(WHICH_PRODUCT);
  if (!open) throw new Error(NONE_OPEN);
  return open;
}

function meansOpenProduct(text: string): boolean {
  return (
    OPEN_PRODUCT.test(text) ||
    (isSkuCopyInstruction(text) && BEGINS_WITH_SKUS.test(text)) ||
    (productInstructionScope(text) !== 'full' && BEGINS_WITH_PART.test(text))
  );
}
