import type { Audience } from '../../contract/images/planned-image.ts';
import type { ToldProduct } from './selling-points.ts';
import { MOST_NAMED_USES, NO_POINT, toldFacts, written } from './selling-points.ts';
import { type Topic, topicOf } from './words-from-facts.ts';

/** What a name tells about buyers and uses when no fact does. */
export const PEOPLE = /学生|上班族|初学者|新手|宝宝|儿童|老人|情侣|女士|男士/g;

export const USES = /客厅|卧室|厨房|浴室|阳台|桌面|办公室?|宿舍|露营|钓鱼|户外|通勤|上课|旅行|健身|车载/g;

/** Who may buy the product, guessed from what it is used for. */
export function audiences({ name, facts, skus, wanted }: ToldProduct): Audience[] {
  const general = toldFacts(facts, skus);
  const about = (topic: Topic) => {
    const values = general.filter(fact => topicOf(fact) === topic).map(({ value }) => written(value));
    return values.filter(text => !NO_POINT.test(text)).map(text => text.split(/[，；]/)[0] ?? '');
  };
  const [buyers = name.match(PEOPLE)?.join('、')] = about('buyer');
  const [uses = name.match(USES)?.join('、')] = about('use');
  const named = uses?.split('、').slice(0, MOST_NAMED_USES).join('、');
  const guesses = [
    ...(wanted.some(word => /送|礼/.test(word)) ? ['想挑一份礼物的人'] : []),
    ...(buyers ? [peopleOf(buyers)] : []),
    ...(named ? [`为${named}选购的人`] : []),
  ];
  const described = guesses.length > 0 ? guesses : ['正在比较同类商品的人'];
  return described.map(description => ({ description, status: 'hypothesis' }));
}

/** Pets and small children don't buy. */
function peopleOf(users: string): string {
  if (/岁/.test(users)) return `家里有${users}孩子的人`;
  return /[猫犬狗]$/.test(users) ? `家里有${users}的人` : users;
}
