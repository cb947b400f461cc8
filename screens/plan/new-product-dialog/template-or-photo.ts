import { PICTURE_EXTENSIONS } from '../../../contract/images/formats.ts';
import { quotedNames } from '../../../contract/products/photo-fault.ts';
import { isSystemFile } from '../../../contract/system-files.ts';

const TABLES = ['xlsx', 'xls', 'xlsm', 'xlsb', 'csv', 'et', 'ods'];

/**
 * For the dialogs in which the seller chooses files. Template and photos mostly lie in one folder. Tables that can't be read
 * are shown there, too: the seller would miss them, and learns only after the choice what to do about them.
 */
export const EXTENSIONS = [...TABLES, ...PICTURE_EXTENSIONS];

const TABLE = endingsOf(TABLES);
const TEXT = endingsOf(['doc', 'docx', 'wps', 'pdf', 'txt', 'csv']);
/** Excel keeps such a file beside a table as long as it is open. */
const OPEN_TABLE = /^~\$/;

/** In bytes. */
const LARGEST_TEMPLATE = 10 * 1024 * 1024;

/**
 * Tells templates from photos. Without a template, a text is refused in its place, unless the seller has chosen it as a photo,
 * such as a certificate.
 */
export function sortFiles(
  files: readonly File[],
  chosenAs?: 'photos',
): { templates: readonly File[]; photos: readonly File[] } {
  const own = files.filter(({ name }) => !isSystemFile(name));
  if (own.length === 0) {
    const open = files.filter(({ name }) => OPEN_TABLE.test(name));
    return { templates: open, photos: open.length > 0 ? [] : files };
  }
  const tables = own.filter(isTable);
  const isText = ({ name }: File) => chosenAs !== 'photos' && TEXT.test(name);
  const templates = tables.length > 0 ? tables : own.filter(isText);
  return { templates, photos: own.filter(file => !templates.includes(file)) };
}

/** Whether the seller may have meant it as the product's new template. */
export function isTable({ name }: File): boolean {
  return TABLE.test(name) && !OPEN_TABLE.test(name);
}

/** Why no template can be read from these files. Empty when one can. */
export function templateRefusal(files: readonly File[]): string {
  const [{ name, size } = { name: '', size: 0 }, another] = files;
  if (OPEN_TABLE.test(name))
    return `“${name}”是打开表格时的临时文件。请选择“${name.replace(OPEN_TABLE, '')}”。`;
  const names = quotedNames(files.map(({ name }) => name));
  if (files.every(({ name }) => TEXT.test(name)))
    return `${names}不是商品资料模板。请把内容填进模板，再上传模板。`;
  if (another) return `一个商品只用一份模板，${names}都没有读取。请只选这个商品的一份。`;
  if (!name.toLowerCase().endsWith('.xlsx'))
    return `“${name}”不是 .xlsx 文件。请在Excel或WPS里另存为 .xlsx，再上传。`;
  if (size === 0) return `“${name}”是空文件。请重新保存模板，再上传。`;
  return size > LARGEST_TEMPLATE ? `“${name}”超过 10 MB。请删除模板里的图片，再上传。` : '';
}

function endingsOf(extensions: readonly string[]): RegExp {
  return new RegExp(`\\.(?:${extensions.join('|')})$`, 'i');
}
