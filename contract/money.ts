/** Money is reckoned in whole cents. Yuan stand only in records and on screen. */

const AMOUNT = /^(\d+)(?:\.(\d{1,2}))?$/;
const MOST_CENTS = 999_999_999;

/** The cents of an amount in yuan, exactly. Whatever else than plain digits stands there is refused. */
export function money(value: unknown): number {
  const text = String(value ?? '');
  const [amount, yuan = '', fraction = ''] = AMOUNT.exec(text) ?? [];
  if (amount === undefined)
    throw new Error(text ? `金额“${text}”有误，请用半角数字填写，最多两位小数` : '请填写金额');
  const cents = Number(yuan + fraction.padEnd(2, '0'));
  if (cents > MOST_CENTS) throw new Error('金额超出范围');
  return cents;
}

/** The yuan that a record holds for an amount in cents. */
export function yuan(cents: number): number {
  return cents / 100;
}

/** A price as the seller types or pastes it, in yuan. */
export function typedPrice(text: string): number {
  const cents = money(text.trim());
  if (cents === 0) throw new Error('价格必须大于0');
  return yuan(cents);
}
