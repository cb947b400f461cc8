import { MOST_CENTS, yuan } from '../../../contract/money.ts';
import { refuse } from '../../../platform/refusal.ts';

/** The exact value is `n / d`. */
interface Decimal {
  n: bigint;
  d: bigint;
}

/**
 * A selling price in yuan. One sale uses `numerator / denominator` of the units that the cost is for, and the freight is
 * added once. Only the result is rounded, half up to a whole cent.
 */
export function calculate(
  cost: unknown,
  freight: unknown,
  multiplier: unknown,
  numerator: unknown = 1,
  denominator: unknown = 1,
): number {
  const unit = decimal(cost, '成本');
  const shipping = decimal(freight, '快递费');
  const factor = decimal(multiplier, '成本加价系数');
  if (!isCount(numerator) || !isCount(denominator) || factor.n === 0n)
    throw refuse('销售数量和成本单位数量必须是正整数，成本加价系数必须大于0');

  const sold = BigInt(numerator);
  const bought = BigInt(denominator);
  const n = (unit.n * sold * shipping.d + shipping.n * unit.d * bought) * factor.n * 100n;
  const d = unit.d * bought * shipping.d * factor.d;
  const cents = (2n * n + d) / (2n * d);
  if (cents > MOST_CENTS) throw refuse('售价超出软件金额范围');
  return yuan(Number(cents));
}

function decimal(value: unknown, label: string): Decimal {
  const text = String(value ?? '');
  const [number, whole = '', fraction = ''] = /^(\d+)(?:\.(\d{1,6}))?$/.exec(text) ?? [];
  if (number === undefined)
    throw refuse(text ? `${label}“${text}”有误，请用英文输入法填写数字，最多六位小数` : `${label}缺失`);
  return { n: BigInt(whole + fraction), d: 10n ** BigInt(fraction.length) };
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1;
}
