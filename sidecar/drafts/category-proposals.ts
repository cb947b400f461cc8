import { requiredText } from '../../contract/payload.ts';
import type { CategoryCandidate, ClassificationOrder } from '../../contract/product-basics.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import type { CategoryBundle } from '../categories.ts';
import { modelAnswer } from '../model-answers.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRevision } from './records.ts';

const PROPOSED = 4;

/** Proposes the categories whose names are most like the product's. */
export async function proposeCategory(order: ClassificationOrder, sidecar: Sidecar): Promise<object> {
  findRevision(sidecar.records, requiredText(order, 'id'), order.revision);
  const { name, title, evidence_sources } = order.context;
  const source_refs = evidence_sources.slice(0, 1).map(({ id }) => id);
  const candidates = likeliest(name || title, sidecar.categories).map((path): CategoryCandidate => {
    const leaf = path.at(-1) ?? '';
    const reason = `商品名称与类目“${leaf}”最接近`;
    return {
      id: canonicalDigest(path).slice(0, 16),
      name: leaf,
      path,
      reason,
      evidence: [name],
      source_refs,
    };
  });
  const [recommended_category, ...alternative_categories] = candidates;
  const answer = {
    kind: 'PRODUCT',
    recommended_category,
    alternative_categories,
    candidates,
    evidence_summary: `按商品名称“${name}”推荐`,
    source_refs,
  };
  return modelAnswer(answer, sidecar);
}

/** The categories that are like the name, the right one first. None when nothing is like it. */
export function likeliest(product: string, { tree }: CategoryBundle): string[][] {
  const paths = Object.entries(tree).flatMap(([first, level]) =>
    Object.entries(level).flatMap(([second, names]) => names.map(leaf => [first, second, leaf])),
  );
  const name = product.normalize('NFKC').toLowerCase();
  const likeness = likenessTo(name, paths);
  const rated = paths.map(path => ({ path, rank: likeness(path) })).filter(({ rank }) => rank > 0);
  const sorted = rated.toSorted((one, other) => other.rank - one.rank);
  // "男士T恤" can't be women's wear. Where the name doesn't tell, the seller chooses.
  const isBetterKnown = ({ path, rank }: (typeof sorted)[number]) =>
    sorted.some(other => other.rank > rank && other.path.at(-1) === path.at(-1));
  return sorted
    .filter(entry => !isBetterKnown(entry))
    .slice(0, PROPOSED)
    .map(({ path }) => path);
}

/** Nouns with which products end that no category is named after: parts, covers and the like. */
const MORE_NOUNS = '件饰扣壳罩圈盖芯液剂粉膏霜油皂石贴膜笼粮砂模卡册画框镜链环针线球网塞嘴仪座鞋车绳';
/** These begin the next statement about a product: "浴巾|加厚吸水", "收纳箱|带盖". */
const NEXT_STATEMENT =
  /^(?:桌面|室[内外]|客厅|卧室|厨房|浴室|户外|办公|车载|工作|[带含送配有可防加大小中女男家学成儿宝新免耐超高低便多双单两三四五一春夏秋冬韩复纯简轻透吸不无长短厚薄自手\s\d()（）【】,，、/+-])/;

const PETS = /宠物|[猫狗犬]/;

/** The end of a Chinese name is what the product is: "帐篷灯" is a lamp, and "书包挂件" is no bag. */
function likenessTo(name: string, paths: string[][]): (path: string[]) => number {
  const nouns = new Set([...MORE_NOUNS, ...paths.map(path => nounOf(path.at(-1)))]);
  /** Where the noun ends that goes on behind this place, or the place itself. */
  const endFrom = (place: number): number => {
    if (name[place] === '子') return endFrom(place + 1);
    if (NEXT_STATEMENT.test(name.slice(place))) return place;
    const length = [1, 2, 3].find(length => nouns.has(name[place + length - 1] ?? ''));
    return length ? endFrom(place + length) : place;
  };
  const firstNoun = [...name].findIndex((character, index) => index > 0 && nouns.has(character));
  const end = firstNoun < 0 ? name.length : endFrom(firstNoun + 1);
  const product = name.slice(0, end);
  const isForPets = PETS.test(product);
  const shares = (leaf = '') => [...leaf].filter(character => product.includes(character)).length;
  const isKnown = paths.some(path => shares(path.at(-1)) > 1);

  /** "帐篷" tells on which shelf the "帐篷灯" stands. */
  const shelves = new Set(paths.filter(path => name.includes(path.at(-1) ?? '')).map(([first]) => first));

  return path => {
    const leaf = (path.at(-1) ?? '').toLowerCase();
    const noun = nounOf(leaf);
    // "猫碗" and "狗狗T恤" are for pets, whereas a "猫咪马克杯" isn't.
    if (isForPets && !PETS.test(path.join()) && (leaf.length === 1 || path[1]?.endsWith('装'))) return 0;
    const levels = [...path.slice(0, -1).join('')].filter(character => name.includes(character));
    const context = levels.length / 10 + (shelves.has(path[0]) ? 0.5 : 0);
    const places = placesOf(leaf, name);
    // Sellers list what else a product is called: "猫抓板猫窝一体" and "月亮椅沙滩椅".
    const others = paths.filter(([first, second]) => first === path[0] && second === path[1]);
    const isListed = (place: number) => others.some(other => name.startsWith(other.at(-1) ?? '', place));
    const place = places.find(place => {
      const behind = place + leaf.length;
      return isListed(behind) || nounOf(name.slice(0, endFrom(behind))) === noun;
    });
    if (place === undefined && places.length > 0) return 0;
    // Later words are only a search help where the first ones have told already what the product is.
    const isMeant = place !== undefined && (place < end || noun === nounOf(product) || !isKnown);
    if (isMeant) return 200 - 2 * (place + leaf.length) + leaf.length + context;
    const shared = shares(leaf);
    const isSuch = noun === nounOf(product);
    return isSuch || shared > 1 ? shared + (isSuch ? 5 : 0) + context : 0;
  };
}

/** The character that says what a thing is: "筷" of "筷子". */
function nounOf(text = ''): string {
  return text.replace(/(?<=.)子$/, '').at(-1) ?? '';
}

function placesOf(text: string, name: string): number[] {
  return [...name].flatMap((_, index) => (name.startsWith(text, index) ? index : []));
}
