/**
 * Sorts a spec name into five usual ones; the first match wins, so 尺码数量 gives 尺寸.
 */
export function usualName(name: string): string {
  if (/颜色|花色|色号/.test(name)) return '颜色分类';
  if (/尺寸|尺码|大小|口径/.test(name)) return '尺寸';
  if (/款|型号|样式/.test(name)) return '款式';
  return /数量|件数|装/.test(name) ? '数量' : '规格';
}
