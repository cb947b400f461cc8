/** The program calculates in whole cents. Only records and screens have amounts in yuan. */

const DECIMAL = /^(\d+)(?:\.(\d{1,2}))?$/;
const MULTIPLIER = /^(\d+)(?:\.(\d{1,4}))?$/;
export const MOST_CENTS = 999_999_999;

/** What sellers write beside a number of something, and spreadsheets show there. */
const UNITS = {
  // A price for one piece is the price.
  yuan: /^(?:¥|RMB|CNY)|(?:元|块钱?|¥|RMB|CNY)(?:\/[件个份套只双条片张支把根块台本瓶罐盒包袋])?$/gi,
  percent: /%$/,
  // A box or a dozen is more than one.
  pieces: /[件个份套只双条片张支把根块台本瓶罐盒包袋]?装?$/,
};
const PLAIN = /^\d+(?:\.\d+)?$/;
const GROUPED = /^[1-9]\d{0,2}(?:,\d{3})+(?:\.\d+)?$/;

const SHOWN = new Intl.NumberFormat('zh-CN', {
  useGrouping: false,
  minimumFractionDigits: 2,
  maximumFractionDigits: 6,
});

/** The exact cents of an amount in yuan. Refuses everything but plain digits. */
export function money(value: unknown): number {
  return hundredths(String(value ?? ''), '金额');
}

/**
 * The price of several units, with their shipping, times a multiplier. Refuses a price that isn't a whole number of
 * cents: it would have to be rounded.
 */
export function price(
  cost: unknown,
  quantity: unknown,
  shipping: unknown,
  multiplier: unknown = '1',
): number {
  const [factor, whole = '', fraction = ''] = MULTIPLIER.exec(String(multiplier ?? '')) ?? [];
  if (factor === undefined) throw new Error('加价系数有误，请用英文输入法填写数字，最多四位小数');
  if (!/^\d+$/.test(String(quantity))) throw new Error('数量必须是整数');
  const scale = 10n ** BigInt(fraction.length);
  const [unit, fee] = [hundredths(String(cost ?? ''), '成本'), hundredths(String(shipping ?? ''), '快递费')];
  const total = (BigInt(unit) * BigInt(String(quantity)) + BigInt(fee)) * BigInt(whole + fraction);
  if (total % scale !== 0n) throw new Error('算出的售价有不到 1 分的零头，请调整成本、快递费或加价系数');
  return yuan(Number(total / scale));
}

/** The yuan that a record holds for an amount in cents. */
export function yuan(cents: number): number {
  return cents / 100;
}

/** An amount in yuan as a screen shows it. Records may hold parts of a cent, and these are shown too. */
export function amountText(yuan: number): string {
  return SHOWN.format(yuan);
}

/** The amount with its unit, for a sentence. In a table, the unit stands in the head of the column. */
export function yuanText(yuan: number): string {
  return `${amountText(yuan)} 元`;
}

/** From the lowest to the highest amount, such as “8.00 ~ 10.00 元”; empty without any. */
export function rangeText(amounts: number[]): string {
  if (amounts.length === 0) return '';
  const [lowest, highest] = [Math.min(...amounts), Math.max(...amounts)];
  return lowest === highest ? yuanText(lowest) : `${amountText(lowest)} ~ ${yuanText(highest)}`;
}

/** Whether a value is a price: in yuan, above zero, with whole cents. */
export function isPrice(value: unknown): value is number {
  return (
    typeof value === 'number' &&
    value > 0 &&
    Number.isSafeInteger(Math.round(value * 100)) &&
    Number(value.toFixed(2)) === value
  );
}

/** Whether a sale brings less than the goods and their shipping cost. An unknown fee counts as none. */
export function isLoss({
  price,
  cost,
  shipping_fee,
}: Record<'price' | 'cost' | 'shipping_fee', unknown>): boolean {
  const [income, goods, fee] = [price, cost, shipping_fee].map(amount => nearestCents(Number(amount ?? 0)));
  return Boolean(income && goods) && Number(income) < Number(goods) + Number(fee);
}

/** What that is called beside a price. */
export const LOSS = '亏本';

/**
 * The plain digits of a number as the seller types it or copies it from a spreadsheet: “￥１，２９９。５” is 1299.5. Undefined
 * when it could mean something else, such as “1,29” or “30元/箱”. Without a unit, the number is a bare factor: nobody writes
 * one in groups of digits, so its comma may be a wrong point.
 */
export function typedNumber(text: string, unit?: keyof typeof UNITS): string | undefined {
  const written = inHalfWidth(text).trim();
  const digits = unit ? written.replace(UNITS[unit], '').trim() : written;
  if (PLAIN.test(digits)) return digits;
  return unit && GROUPED.test(digits) ? digits.replaceAll(',', '') : undefined;
}

/** An amount as the seller types or pastes it, in cents. */
export function typedAmount(text: string): number {
  return typedHundredths(text, '金额', 'yuan');
}

/** The same for a price, in yuan. */
export function typedPrice(text: string): number {
  const cents = typedAmount(text);
  if (cents === 0) throw new Error('价格必须大于0');
  return yuan(cents);
}

/** An amount, in cents, that the seller wants to add to prices. With a minus it is subtracted. */
export function typedDifference(text: string): number {
  return signedHundredths(text, '金额', 'yuan');
}

/** A percentage as the seller types it, in hundredths of a percent. It may be negative. */
export function typedPercentage(text: string): number {
  return signedHundredths(text, '百分比', 'percent');
}

/** A part of an amount in cents, rounded half up. The percentage is in hundredths of a percent. */
export function percentageOf(cents: number, percentage: number): number {
  return Math.round((cents * percentage) / 10_000);
}

/** The cents of an amount in a record, rounded half up: records may hold parts of a cent. */
export function nearestCents(yuan: number): number {
  // 1.005 * 100 is a little less than 100.5 for the computer. Only the first 15 digits are exact.
  return Math.round(Number((yuan * 100).toPrecision(15)));
}

/** Input methods for Chinese type these signs and digits, and a full stop in place of the point. */
function inHalfWidth(text: string): string {
  return (
    text
      // Some programs copy invisible signs with a number.
      .replace(/\p{Cf}/gu, '')
      .replace(/[！-～]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
      .replaceAll('。', '.')
      .replaceAll('￥', '¥')
  );
}

function typedHundredths(text: string, name: string, unit: keyof typeof UNITS): number {
  return hundredths(typedNumber(text, unit) ?? text.trim(), name);
}

function signedHundredths(text: string, name: string, unit: keyof typeof UNITS): number {
  const [, sign, amount = ''] = /^\s*([-－+＋]?)(.*)$/s.exec(text) ?? [];
  const value = typedHundredths(amount, name, unit);
  return sign === '-' || sign === '－' ? -value : value;
}

function hundredths(text: string, name: string): number {
  const [number, whole = '', fraction = ''] = DECIMAL.exec(text) ?? [];
  if (number === undefined)
    throw new Error(text ? `${name}“${text}”有误，请写成 29.90 这样，最多两位小数` : `请填写${name}`);
  const value = Number(whole + fraction.padEnd(2, '0'));
  if (value > MOST_CENTS) throw new Error(`${name}超出范围`);
  return value;
}
