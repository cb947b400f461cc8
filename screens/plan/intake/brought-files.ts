import { PICTURE_EXTENSIONS } from '../../../contract/image-formats.ts';
import { quotedNames } from '../../../contract/photo-fault.ts';

/** For the dialogs in which the seller chooses files. Template and photos mostly lie in one folder. */
export const EXTENSIONS = ['xlsx', ...PICTURE_EXTENSIONS];

const TABLE = /\.(?:xls[xmb]?|csv|et|ods)$/i;
const PICTURE = new RegExp(`\\.(?:${PICTURE_EXTENSIONS.join('|')})$`, 'i');
/** Excel keeps such a file beside a table as long as it is open. */
const OPEN_TABLE = /^~\$/;

/** In bytes. */
const LARGEST_TEMPLATE = 10 * 1024 * 1024;

/** Tells templates from photos. What is neither of them is refused as what the seller has most likely meant. */
export function sortFiles(files: readonly File[]): { templates: File[]; photos: File[] } {
  const own = files.filter(({ name }) => !OPEN_TABLE.test(name));
  const isTemplate = own.some(({ name }) => TABLE.test(name) || PICTURE.test(name))
    ? ({ name }: File) => TABLE.test(name)
    : ({ name }: File) => name.includes('.');
  return { templates: own.filter(isTemplate), photos: own.filter(file => !isTemplate(file)) };
}

/** Why no template can be read from these files. Empty when one can. */
export function templateRefusal(files: readonly File[]): string {
  const [{ name, size } = { name: '', size: 0 }, another] = files;
  if (another)
    return `一个商品只用一份模板，${quotedNames(files.map(({ name }) => name))}都没有读取。请只选这个商品的一份。`;
  if (!name.toLowerCase().endsWith('.xlsx'))
    return `“${name}”不是 .xlsx 文件。请填写下载的模板，或在Excel里另存为 .xlsx，再上传。`;
  return size > LARGEST_TEMPLATE ? `“${name}”超过 10 MB。请删除模板里的图片，再上传。` : '';
}
