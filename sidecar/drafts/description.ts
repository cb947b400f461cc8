import type { ProductFact } from '../../contract/products/preparation.ts';
import type { ToldProduct } from './selling-points.ts';
import { NO_POINT, saysEnough, toldFacts, written } from './selling-points.ts';
import { topicOf } from './words-from-facts.ts';
import { CLAIMS } from './words-never-written.ts';

/** What a buyer wants to know, in sentences. */
export function describe({ name, facts, skus, wanted }: ToldProduct): string {
  const general = toldFacts(facts, skus).filter(({ value }) => !/^[见详按]/.test(value));
  const about = (topic: ReturnType<typeof topicOf>) =>
    general
      .filter(fact => topicOf(fact) === topic)
      .map(fact => ({ ...fact, value: withoutClaims(written(fact.value)) }))
      .filter(({ value }) => value !== '');
  const [praised = [], details = []] = [true, false].map(isPraise =>
    about('feature').filter(fact => saysEnough(fact, fact.value) === isPraise),
  );
  const uses = about('use').map(({ value }) => (value.includes('、') ? `${value}都用得上` : `适合${value}`));
  const buyers = about('buyer').map(({ value }) => `适合${value.replace(/^适合/, '')}`);
  // "折叠着用" under "千万别" would say the opposite.
  const notices = about('notice').map(({ field, value }) =>
    /^不|别/.test(field) && !NO_POINT.test(value) ? `${field}：${value}` : value,
  );
  const sentences = [
    [name, ...wanted, ...praised.map(({ value }) => value)],
    about('material').map(madeOf),
    details.map(({ field, value }) => `${field}${value}`),
    [...uses, ...buyers],
    notices.length > 0 ? [`使用时请留意：${notices.join('；')}`] : [],
  ];
  return sentences
    .filter(({ length }) => length > 0)
    .map(parts => `${parts.join('，')}。`)
    .join('');
}

/** "材质为加厚牛津布", and "支架用铝合金，椅面用牛津布". */
function madeOf({ field, value }: ProductFact): string {
  const ofParts = /^[^，；]{1,6}：/.test(value);
  return ofParts ? value.replaceAll('：', '用').replaceAll('；', '，') : `${field}为${value}`;
}

function withoutClaims(text: string): string {
  const parts = text.split(/(?<=[，、；])/).filter(part => !CLAIMS.test(part));
  return parts.join('').replace(/[，、；]$/, '');
}
