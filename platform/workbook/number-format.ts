/** What a cell shows in place of a number. Excel keeps both, and sellers know only what they see. */
export interface FormattedNumber {
  value: number;
  /** Undefined when it can't be told: fractions, powers of ten, Chinese numerals. */
  shown: string | undefined;
}

/** The formats that every program knows by their numbers. All others show a number as it is. */
const KNOWN_FORMATS: Record<string, string> = {
  1: '0',
  2: '0.00',
  3: '#,##0',
  4: '#,##0.00',
  9: '0%',
  10: '0.00%',
  11: '0.00E+00',
  12: '# ?/?',
  13: '# ??/??',
  48: '##0.0E+0',
  37: '#,##0',
  38: '#,##0',
  39: '#,##0.00',
  40: '#,##0.00',
};
const DATE_FORMATS = /^(?:1[4-9]|2[0-27-9]|3[0-6]|4[5-7]|5[0-8])$/;

/** Parts of a format that are shown as they are, leave a space, or choose a colour or a language. */
const FIXED_PART = String.raw`"[^"]*"|\\.|[_*].|\[\$[^\]]*\]|\[(?:black|blue|cyan|green|magenta|red|white|yellow|color\d+)\]`;
const FIXED_PARTS = `((?:${FIXED_PART}|[-+$¥￥€£%() ])*)`;
const DIGITS = String.raw`(General|G/通用格式|@|[#0?,]*[#0?](?:\.[#0?]*)?)`;
const READABLE = new RegExp(`^${FIXED_PARTS}${DIGITS}${FIXED_PARTS}$`, 'i');
const QUOTED = /"([^"]*)"|\\(.)|\[\$([^\]-]*)[^\]]*\]|\[[^\]]*\]|[_*]./g;

export function knownFormat(id: string): string {
  return DATE_FORMATS.test(id) ? 'yyyy/m/d' : (KNOWN_FORMATS[id] ?? 'General');
}

export function isDateFormat(format: string): boolean {
  return /[ymdhs]/i.test(format.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, ''));
}

/** A percentage is only what it shows: half a yuan isn't what the seller means by "50%". */
export function formatted(value: number, format: string): string | number | FormattedNumber {
  const [usual = '', negative] = format.split(';');
  const isOwn = value < 0 && negative !== undefined;
  const [, before = '', digits, after = ''] = READABLE.exec(isOwn ? negative : usual) ?? [];
  if (digits === undefined) return { value, shown: undefined };
  const isPercentage = (before + after).replace(QUOTED, '').includes('%');
  // The computer's 1.15 * 100 has more digits than anybody sees.
  const size = Number((Math.abs(value) * (isPercentage ? 100 : 1)).toPrecision(15));
  const number = inDigits(size, digits);
  const sign = value < 0 && !isOwn ? '-' : '';
  const parts = [sign, before.replace(QUOTED, '$1$2$3'), number, after.replace(QUOTED, '$1$2$3')];
  const shown = parts.join('').trim();
  if (isPercentage) return shown;
  // Sellers calculate prices, and see whole cents. Fewer decimals only hide what they have typed.
  const meant = /\..{2}/.test(digits) ? Math.sign(value) * Number(number.replaceAll(',', '')) : value;
  return shown === String(meant) ? meant : { value: meant, shown };
}

function inDigits(size: number, digits: string): string {
  if (!/[#0?]/.test(digits)) return String(size);
  const [whole = '', fraction = ''] = digits.split('.');
  const format = new Intl.NumberFormat('en', {
    useGrouping: whole.includes(','),
    minimumIntegerDigits: Math.max(1, whole.replace(/[^0]/g, '').length),
    minimumFractionDigits: fraction.replace(/[^0]/g, '').length,
    maximumFractionDigits: fraction.length,
  });
  // As a text, 24.345 is rounded as people do it.
  return format.format(String(size) as Intl.StringNumericLiteral);
}
