import type { ImageFact } from '../../../contract/image-suite.ts';
import { grouped, type Message, type Messages, MOST_LINES } from './messages.ts';
import { missingFacts } from './missing.ts';
import { TOLD_WHOLE, TOPICS, type Topic } from './roles.ts';
import { addSlot, type Suite } from './slot.ts';
import { detailTask } from './wording.ts';

/** The topics in the order in which a buyer reads about them. */
const ORDER = Object.keys(TOPICS) as Topic[];

/** What most products can tell comes first. Few have two states to compare. */
const WANTED: (Topic | 'benefit')[] = [
  'benefit',
  'usage',
  'material',
  'dimensions',
  'package',
  'detail',
  'specification',
  'notice',
  'steps',
  'structure',
  'compatibility',
];

/** Designs the promised detail images. Those that nothing is known for wait at the end, each for facts of its own. */
export function addDetailImages(suite: Suite, messages: Messages, count: number): void {
  const chosen = chooseMessages(messages, count);
  for (const [index, option] of chosen.entries()) {
    const { task, text_goal } = detailTask(option);
    addSlot(suite, {
      id: `v2-detail-${index + 1}-${option.role}`,
      kind: 'detail',
      role: option.role,
      message: option,
      task,
      text_goal,
      change: `基于“${option.lines[0] ?? option.facts[0]?.field}”采用不同证据构图`,
    });
  }
  const known = new Set(chosen.map(({ role }) => role));
  // Another size would join the others on their image, and this one would still be empty.
  const topics = WANTED.filter(topic => !known.has(topic) || !TOLD_WHOLE.includes(topic));
  topics.sort((a, b) => +known.has(a) - +known.has(b));
  for (let index = chosen.length; index < count; index++) {
    const role = topics[index - chosen.length] ?? 'benefit';
    addSlot(suite, {
      id: `v2-detail-${index + 1}-${role}`,
      kind: 'detail',
      role,
      task: '补充购买判断',
      text_goal: '等待补充当前商品的真实资料',
      change: '补充事实或真实素材后再确定构图',
      waits: missingFacts(
        role,
        messages,
        suite.images.filter(({ kind }) => kind === 'detail'),
      ),
    });
  }
}

/**
 * What no other detail image says, in the order of the page. When there is too much, each role gets one image before
 * any gets a second, and facts that none shows yet come first.
 */
function chooseMessages(messages: Messages, count: number): Message[] {
  const { name, isShown } = messages;
  const told: Message[] = [];
  for (const option of candidates(messages)) if (!isShown(option, told)) told.push(option);
  // "陶瓷杯" names the material, but doesn't show it.
  const fresh = name ? [name, ...told] : told;

  const seen = new Set<ImageFact>();
  const isRepeated = new Map(
    fresh.map(option => [option, option.facts.every(fact => seen.has(fact) || !seen.add(fact))]),
  );
  const byNews = fresh.toSorted((a, b) => Number(isRepeated.get(a)) - Number(isRepeated.get(b)));
  const turns = new Map<Message, number>();
  const counts = new Map<string, number>();
  for (const option of byNews) {
    const turn = counts.get(option.role) ?? 0;
    counts.set(option.role, turn + 1);
    turns.set(option, TOLD_WHOLE.includes(option.role) ? 0 : turn);
  }
  const chosen = new Set(
    byNews.toSorted((a, b) => (turns.get(a) ?? 0) - (turns.get(b) ?? 0)).slice(0, count),
  );
  return fresh.filter(option => chosen.has(option));
}

function candidates({ points, features, topics, parts }: Messages): Message[] {
  const pieces = ORDER.flatMap(topic =>
    TOLD_WHOLE.includes(topic) ? grouped(topics[topic], MOST_LINES) : topics[topic],
  );
  return [...points, ...features, ...pieces, ...parts];
}
