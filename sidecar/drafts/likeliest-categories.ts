import { requiredText } from '../../contract/payload.ts';
import type {
  CategoryCandidate,
  ClassificationOrder,
} from '../../contract/products/category-and-benchmark.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import type { CategoryBundle } from '../categories.ts';
import { modelAnswer } from '../model-answers.ts';
import type { Sidecar } from '../sidecar.ts';
import { findRevision } from './records.ts';

const MOST = 4;

/** A category with the word that it is known by. */
interface Kind {
  path: string[];
  leaf: string;
  /** The character that says what a thing is: "筷" of "筷子". */
  noun: string;
}

/** What a product's name says. */
interface ReadName {
  name: string;
  /** The name up to the end of the first noun. */
  product: string;
  /** Where the noun ends that goes on behind a place, or the place itself. */
  endFrom(place: number): number;
  /** The kinds that are named as a whole, in whatever sense. */
  named: Kind[];
  /** The first words say already what the product is. */
  isClear: boolean;
}

/** Nouns with which products end although no category is named after them: parts, covers and the like. */
const MORE_NOUNS =
  '件饰扣壳罩圈盖芯液剂粉膏霜油皂石贴膜笼粮砂模卡册画框镜链环针线球网塞嘴仪座鞋靴车绳胆轮杆纳柄柜筐管料乳扇钻标钉';
/** These begin the next statement about a product: "浴巾|加厚吸水", "收纳箱|带盖". */
const NEXT_STATEMENT =
  /^(?:磨砂|桌面|室[内外]|客厅|卧室|厨房|浴室|户外|办公|车载|冰箱|工作|手(?![套柄链机册表])|[带含送配有可防加全大小中女男家学成儿宝新免耐超高低便多双单两三四五一春夏秋冬韩复纯简轻透吸不无没非拒避禁勿补长短厚薄自\s\d()（）【】,，、/+-])/;

/** What a product is made of tells nothing about what it is: "纯棉中筒袜" is no cotton, and "帆布双肩包" no cloth. */
const MADE_OF = /(?:[纯全]|精梳|长绒|水洗|新疆)棉|(?:帆|牛津|无纺)布(?!包)|[真牛羊]皮/g;

/** A device that the product is for: "适用小米手环9表带" is no bracelet, and an "苹果15手机壳" no fruit. "苹果5斤" are. */
const MADE_FOR =
  /(?:适用|兼容|适配)\p{Script=Han}{2,5}(?=[\da-z])|苹果(?=\d+(?![\d.\s]*(?:[斤克枚箱]|个(?!性)|k?g|mm)))/gu;

/** "三只装保鲜盖": how many there are isn't what they are. */
const QUANTITY = /^[\d一二两三四五六七八九十]+\p{Script=Han}装/u;

const PETS = /宠物|[猫狗犬]/;

const WORDS = new Intl.Segmenter('zh', { granularity: 'word' });

/** The categories that are like a product's name, the right one first. None when nothing is like it. */
export function likeliestCategories(name: string, categories: CategoryBundle): string[][] {
  const kinds = kindsIn(categories);
  const read = readName(bareName(name), kinds);
  const rated = kinds.map(kind => ({ ...kind, likeness: likenessTo(read, kind) }));
  const best = new Map<string, number>();
  for (const { leaf, likeness } of rated) best.set(leaf, Math.max(likeness, best.get(leaf) ?? 0));
  return (
    rated
      // "男士T恤" is no women's wear. Where the name doesn't tell, both stay, and the seller chooses.
      .filter(({ leaf, likeness }) => likeness > 0 && likeness === best.get(leaf))
      .toSorted((one, other) => other.likeness - one.likeness)
      .slice(0, MOST)
      .map(({ path }) => path)
  );
}

/** Where the first noun of a name ends. What follows only says more about the product. */
export function endOfProduct(name: string, categories: CategoryBundle): number {
  const end = readName(bareName(name), kindsIn(categories)).product.length;
  const rest = name.slice(end);
  const [next = '', after = ''] = Array.from(WORDS.segment(rest), ({ segment }) => segment);
  // "金针|菇": a character that is left over belongs to it.
  const isLeftOver = next.length === 1 && after.length > 1 && !NEXT_STATEMENT.test(rest);
  return isLeftOver ? end + 1 : end;
}

function kindsIn({ tree }: CategoryBundle): Kind[] {
  return Object.entries(tree).flatMap(([first, level]) =>
    Object.entries(level).flatMap(([second, leaves]) => leaves.map(leaf => kindOf([first, second, leaf]))),
  );
}

function bareName(name: string): string {
  const blank = ({ length }: string) => ' '.repeat(length);
  return [MADE_OF, MADE_FOR, QUANTITY].reduce((bare, words) => bare.replace(words, blank), comparable(name));
}

function kindOf(path: string[]): Kind {
  const leaf = comparable(path.at(-1) ?? '');
  return { path, leaf, noun: nounOf(leaf) };
}

/** Each sign keeps its place: "℃" would become two of them. */
function comparable(text: string): string {
  return text.replace(/./gsu, sign => {
    const plain = sign.normalize('NFKC').toLowerCase();
    return plain.length === sign.length ? plain : sign;
  });
}

function nounOf(text: string): string {
  return text.replace(/(?<=.)子$/, '').at(-1) ?? '';
}

/** The end of a Chinese noun is what the product is: "帐篷灯" is a lamp, and "书包挂件" is no bag. */
function readName(name: string, kinds: Kind[]): ReadName {
  const nouns = new Set([...MORE_NOUNS, ...kinds.map(({ noun }) => noun)]);
  // The "线" of a "无线鼠标" is no thread, and a "汽车坐垫" is no car.
  const isNoun = (place: number) => nouns.has(name[place] ?? '') && !/[无免汽]/.test(name[place - 1] ?? '');
  const endFrom = (place: number): number => {
    if (name[place] === '子') return endFrom(place + 1);
    if (NEXT_STATEMENT.test(name.slice(place))) return place;
    const length = [1, 2, 3].find(length => isNoun(place + length - 1));
    return length ? endFrom(place + length) : place;
  };
  const first = [...name].findIndex((_, index) => index > 0 && isNoun(index));
  const product = first < 0 ? name : name.slice(0, endFrom(first + 1));
  const named = kinds.filter(({ leaf }) => name.includes(leaf));
  return { name, product, endFrom, named, isClear: kinds.some(({ leaf }) => shared(leaf, product) > 1) };
}

/** 0 when the product is no such thing. What the name says as a whole counts most, and the earlier the more. */
function likenessTo(read: ReadName, { path, leaf, noun }: Kind): number {
  const { name, product, endFrom, named, isClear } = read;
  // "猫碗" and "狗狗T恤" are for pets, whereas a "猫咪马克杯" isn't.
  const isForPeople = !PETS.test(path.join()) && (leaf.length === 1 || path[1]?.endsWith('装'));
  if (isForPeople && PETS.test(product)) return 0;

  const isNeighbour = ({ path: [first, second] }: Kind) => first === path[0] && second === path[1];
  const endsIn = (end: number) =>
    nounOf(name.slice(0, endFrom(end))) === noun ||
    // Sellers list what else a product is called: "猫抓板猫窝一体".
    named.some(other => isNeighbour(other) && name.startsWith(other.leaf, end));
  const ends = placesOf(leaf, name).map(place => place + leaf.length);
  // "洗碗手套橡胶" are "橡胶手套", and no gloves for the winter.
  const [general] = ends.length > 0 ? [] : named.filter(other => leaf.endsWith(other.leaf));
  if (general && shared(leaf, name) === leaf.length) return likenessTo(read, general) + 1;
  const end = ends.find(endsIn);
  if (end === undefined && ends.length > 0) return 0;

  const isSuch = noun === nounOf(product);
  // "帐篷" tells on which shelf the "帐篷灯" stands.
  const isOnShelf = named.some(other => other.path[0] === path[0]);
  const context = shared(path.slice(0, -1).join(''), name) / 10 + (isOnShelf ? 0.5 : 0);
  // Later words only help buyers to find the product where the first ones have told what it is.
  if (end !== undefined && (end - leaf.length < product.length || isSuch || !isClear))
    return 200 - 2 * end + leaf.length + context;
  const common = shared(leaf, product);
  return isSuch || common > 1 ? common + (isSuch ? 5 : 0) + context : 0;
}

/** How many characters of a text the other one has, too. */
function shared(text: string, other: string): number {
  return [...text].filter(character => other.includes(character)).length;
}

function placesOf(text: string, name: string): number[] {
  return [...name].flatMap((_, index) => (name.startsWith(text, index) ? index : []));
}

/** Proposes the categories whose names are most like the product's. */
export async function proposeCategory(order: ClassificationOrder, sidecar: Sidecar): Promise<object> {
  findRevision(sidecar.records, requiredText(order, 'id'), order.revision);
  const { name, title, evidence_sources } = order.context;
  const source_refs = evidence_sources.slice(0, 1).map(({ id }) => id);
  const candidates = likeliestCategories(name || title, sidecar.categories).map((path): CategoryCandidate => {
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
