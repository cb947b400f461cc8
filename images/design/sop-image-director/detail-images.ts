import type { ImageFact, ImageRole } from '../../../contract/images/planned-image.ts';
import { TOLD_WHOLE, TOPIC_ORDER, type Topic } from './fact-topics.ts';
import { detailTask } from './image-purposes.ts';
import { grouped, isBare, type Message, type Messages, MOST_LINES, praiseFirst } from './messages.ts';
import { missingFacts } from './missing-facts.ts';
import { addSlot, type Suite } from './one-image.ts';
import { isShown } from './repeated-texts.ts';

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

/** What no other detail image says, in the order of the page. When there is too much, the most useful stays. */
function chooseMessages(messages: Messages, count: number): Message[] {
  const { name, isRetold } = messages;
  // "陶瓷杯" names the material, but doesn't show it.
  const isName = ({ keys }: Message) => keys.join() === name?.keys.join();
  const told: Message[] = [];
  const retold = new Set<Message>();
  for (const option of candidates(messages)) {
    if (isShown(option, told) || isName(option)) continue;
    if (isRetold(option, told)) retold.add(option);
    told.push(option);
  }
  const fresh = name ? [name, ...told] : told;
  const topics = Map.groupBy(fresh, option => (isPartOfTopic(option) ? option.role : option));
  const chosen = new Set<Message>();
  for (const topic of mostUseful([...topics.values()], retold))
    if (chosen.size + topic.length <= count) for (const option of topic) chosen.add(option);
  return fresh.filter(option => chosen.has(option));
}

/** Half of the sizes or steps would mislead. A table whose rows are whole facts doesn't. */
function isPartOfTopic({ role, lines, facts }: Message): boolean {
  return TOLD_WHOLE.includes(role) && (role !== 'specification' || facts.length < lines.length);
}

/**
 * First the warnings and one image for each role, then topics that need several, then facts that no image shows yet. What another image
 * may say in other words comes last, like a package with a single thing in it: its image would be that of the product.
 */
function mostUseful(topics: Message[][], retold: Set<Message>): Message[][] {
  const shown = new Set<ImageRole | ImageFact | undefined>();
  const ranked = topics.map(topic => {
    const role = topic[0]?.role;
    const facts = topic.flatMap(({ facts }) => facts);
    const isFirst = !shown.has(role);
    const rank = [
      role === 'notice' || (isFirst && topic.length === 1),
      isFirst,
      facts.some(fact => !shown.has(fact)),
      true,
    ];
    for (const seen of [role, ...facts]) shown.add(seen);
    const isProductAlone = role === 'package' && topic.flatMap(({ lines }) => lines).length === 1;
    const isLast = isProductAlone || topic.some(message => retold.has(message));
    return { topic, rank: isLast ? rank.length : rank.indexOf(true) };
  });
  return ranked.sort((a, b) => a.rank - b.rank).map(({ topic }) => topic);
}

function candidates(messages: Messages): Message[] {
  const { topics, parts } = messages;
  const pieces = TOPIC_ORDER.flatMap(topic =>
    TOLD_WHOLE.includes(topic) ? grouped(topics[topic], MOST_LINES) : topics[topic],
  );
  // The table has these.
  const praise = praiseFirst(messages).filter(option => !isBare(option));
  return [...praise, ...pieces, ...parts];
}
