/** The program calculates in whole cents. Only records and screens have amounts in yuan. */

const DECIMAL = /^(\d+)(?:\.(\d{1,2}))?$/;
export const MOST_CENTS = 999_999_999;

const SHOWN = new Intl.NumberFormat('zh-CN', {
  useGrouping: false,
  minimumFractionDigits: 2,
  maximumFractionDigits: 6,
});

/** The exact cents of an amount in yuan. Refuses everything but plain digits. */
export function money(value: unknown): number {
  return hundredths(String(value ?? ''), '金额');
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

/** A price as the seller types or pastes it, in yuan. */
export function typedPrice(text: string): number {
  const cents = money(text.trim());
  if (cents === 0) throw new Error('价格必须大于0');
  return yuan(cents);
}

/** An amount, in cents, that the seller wants to add to prices. With a minus it is subtracted. */
export function typedDifference(text: string): number {
  return signedHundredths(text.trim(), '金额');
}

/** A percentage as the seller types it, in hundredths of a percent. It may be negative. */
export function typedPercentage(text: string): number {
  return signedHundredths(text.trim(), '百分比');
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

function signedHundredths(text: string, name: string): number {
  return text.startsWith('-') ? -hundredths(text.slice(1), name) : hundredths(text, name);
}

function hundredths(text: string, name: string): number {
  const [number, whole = '', fraction = ''] = DECIMAL.exec(text) ?? [];
  if (number === undefined)
    throw new Error(text ? `${name}“${text}”有误，请用半角数字填写，最多两位小数` : `请填写${name}`);
  const value = Number(whole + fraction.padEnd(2, '0'));
  if (value > MOST_CENTS) throw new Error(`${name}超出范围`);
  return value;
}
