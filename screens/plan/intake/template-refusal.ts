/** In bytes. */
const LARGEST_TEMPLATE = 10 * 1024 * 1024;

/** Why a file can't be read as a template. Empty when it can. */
export function templateRefusal({ name, size }: File): string {
  if (!name.toLowerCase().endsWith('.xlsx'))
    return `“${name}”不是 .xlsx 文件。请填写下载的模板，或在Excel里另存为 .xlsx，再上传。`;
  return size > LARGEST_TEMPLATE ? `“${name}”超过 10 MB。请删除模板里的图片，再上传。` : '';
}
