import { fileURLToPath } from 'node:url';
import { replaceFile } from '../platform/files.ts';
import { emptyTemplate } from '../sidecar/product-template/write.ts';

/** Writes the template for sellers anew. Needed after a change of its columns. */
const file = fileURLToPath(new URL('../resources/templates/商品资料模板.xlsx', import.meta.url));
await replaceFile(file, await emptyTemplate());
