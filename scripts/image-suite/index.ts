/*
 * Plans sample products and prints the plan as a sheet or as the prompts for its images.
 * Positionals that name a product select it, and the rest count as image ids; without a product
 * name, all products are taken. With `--life`, the names have no effect.
 */
import { parseArgs } from 'node:util';
import { operate } from '../../images/plans/sop-image-workbench/index.ts';
import { planning } from '../../workbench/plan/current-skus.ts';
import { printLife } from './life.ts';
import { PRODUCTS } from './products.ts';
import { printPrompts } from './prompt.ts';
import { printSheet } from './sheet.ts';

const USAGE = `npm run image-suite                       all products
npm run image-suite -- tape               one of them: ${Object.keys(PRODUCTS).join(', ')}
npm run image-suite -- tape --prompt      what an image model is told about each image
npm run image-suite -- tape --prompt ID   the same for one image; the sheet has its id in brackets
npm run image-suite -- --life             a plan after each step of its life`;

/**
 * Not strict, so a mistyped option ends up in `unknown` and brings up the usage instead of an
 * exception. `--prompt` is boolean, so an ID after it arrives as a positional.
 */
const { values, positionals } = parseArgs({
  strict: false,
  options: { prompt: { type: 'boolean' }, life: { type: 'boolean' } },
});
const { prompt, life, ...unknown } = values;
const named = positionals.filter(isProduct);
const names = named.length > 0 ? named : Object.keys(PRODUCTS).filter(isProduct);
const ids = positionals.filter(name => !isProduct(name));

if (Object.keys(unknown).length > 0 || (ids.length > 0 && !prompt)) console.log(USAGE);
else if (life) printLife();
else
  for (const name of names) {
    const product = PRODUCTS[name]();
    const { draft } = operate(product, { operation: 'create', image_system_version: 2 }, planning);
    if (!draft) continue;
    if (prompt) printPrompts(draft, product, ids);
    else printSheet(draft, product);
  }

function isProduct(name: string): name is keyof typeof PRODUCTS {
  return Object.hasOwn(PRODUCTS, name);
}
