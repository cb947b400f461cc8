import { openSites, type Sites } from '../tests/setup/sites/index.ts';
import { shareText } from '../tests/setup/sites/marketplace.ts';
import { sampleProducts } from '../tests/setup/sites/products.ts';

/** Plays the sites that sellers read, with made-up products, and says how to begin. */
export async function openSamplePages(): Promise<Sites> {
  if (process.platform === 'win32') throw new Error('The sample pages need Linux or macOS');
  const sites = await openSites();
  const [product] = sampleProducts();
  if (!product) throw new Error('There are no sample products');
  console.log(`The window that opens now finds made-up products in place of the marketplace, and nothing else outside this machine.
Open 商品填写 and paste this text as the product's link:

  ${shareText(product.goodsID, product.goodsName)}

In the reading window, any phone number logs you in. 小河集市 at its top leads to all products, each with its text.`);
  return sites;
}
