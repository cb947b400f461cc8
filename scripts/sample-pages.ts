import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { openSites } from '../tests/setup/sites/index.ts';
import { shareText } from '../tests/setup/sites/marketplace.ts';
import { sampleProducts } from '../tests/setup/sites/products.ts';

export interface SamplePages {
  /** The folder of a new project. Made-up products and logins stay out of the checkout's own one. */
  project: string;
  /** Also removes the project. */
  close(): Promise<void>;
}

/** Plays the sites that sellers read, with made-up products, and says how to begin. */
export async function openSamplePages(): Promise<SamplePages> {
  if (process.platform === 'win32') throw new Error('The sample pages need Linux or macOS');
  const [product] = sampleProducts();
  if (!product) throw new Error('There are no sample products');
  const sites = await openSites();
  const project = mkdtempSync(join(tmpdir(), 'vendara-samples-'));
  const shared = shareText(product.goodsID, product.goodsName);
  console.log(`接下来打开的窗口，用编造的商品代替真实网站。关闭窗口后，在里面做的都会删除。
打开“商品填写”，点“新建商品”，把下面这段文字粘贴到“商品链接”：

  ${shared}

在商品窗口登录时，手机号随便填。点左上角的“小河集市”，可以看到全部商品和它们的链接。
要找货源，打开“1688选品”，点“打开1688”：“登录”随便填，“全部货源”里有全部商品。

The window that opens now finds made-up products in place of the marketplaces, and nothing else outside this machine.
What you do there is gone when you close it. Open 商品填写, press 新建商品 and paste the text above as the product's link.
In the reading window, any phone number logs you in. 小河集市 at its top leads to all products, each with its text.
For offers to sell, open 1688选品 and press 打开1688. In the window that opens, 全部货源 leads to all of them, and 登录 logs you in.`);
  return {
    project,
    async close() {
      await sites.close();
      rmSync(project, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
