import { parseArgs } from 'node:util';
import { operate } from '../../images/plans/sop-image-workbench/index.ts';
import { capture } from '../../workbench/plan/p6-product-plan-dependencies.ts';
import { printLife } from './life.ts';
import { PRODUCTS } from './products.ts';
import { printPrompts } from './prompt.ts';
import { printSheet } from './sheet.ts';

const USAGE = `npm run image-suite                       all products
npm run image-suite -- tape               one of them: ${Object.keys(PRODUCTS).join(', ')}
npm run image-suite -- tape --prompt ID   the prompt of one image, or of all with "all"
npm run image-suite -- --life             a plan after each step of its life`;

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: { prompt: { type: 'string' }, life: { type: 'boolean' }, help: { type: 'boolean' } },
});
const names = positionals.length > 0 ? positionals : Object.keys(PRODUCTS);

if (values.help || !names.every(isProduct)) console.log(USAGE);
else if (values.life) printLife();
else
  for (const name of names) {
    const product = PRODUCTS[name]();
    const { draft } = operate(product, { operation: 'create', image_system_version: 2 }, { capture });
    if (!draft) continue;
    if (values.prompt) printPrompts(draft, product, values.prompt);
    else printSheet(draft, product);
  }

function isProduct(name: string): name is keyof typeof PRODUCTS {
  return Object.hasOwn(PRODUCTS, name);
}
