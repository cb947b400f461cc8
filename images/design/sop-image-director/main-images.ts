import type { ImageRole } from '../../../contract/images/planned-image.ts';
import { factSentences } from '../../../contract/products/fact-pieces.ts';
import type { Topic } from './fact-topics.ts';
import { substituteTask, type Task } from './image-purposes.ts';
import { grouped, isFigure, type Message, type Messages, message, praiseFirst } from './messages.ts';
import { missingFacts } from './missing-facts.ts';
import { addSlot, type Brief, type Suite } from './one-image.ts';
import { isShown } from './repeated-texts.ts';

interface Row extends Task {
  role: ImageRole;
}

/** The main images in the order in which a buyer swipes through them. */
const SCHEDULE: readonly Row[] = [
  { role: 'hero', task: '识别商品：一眼看清卖的是什么', text_goal: '只看实物就认出商品' },
  {
    role: 'marketing_hero',
    task: '点击理由：用统一风格呈现核心价值',
    text_goal: '先记住一个买它的理由',
  },
  { role: 'benefit', task: '卖点证据：突出一个已确认利益点', text_goal: '知道这个卖点在实物上指哪里' },
  {
    role: 'benefit',
    task: '卖点细节：从另一镜头展示另一利益点的实物依据',
    text_goal: '再看清一个卖点的实物依据',
  },
  { role: 'usage', task: '使用场景：商品正用在一个已确认的地方', text_goal: '判断自己用不用得上' },
  {
    role: 'material',
    task: '材质表现：用近景呈现材质、纹理或结构证据',
    text_goal: '看清表面和用料',
  },
  { role: 'detail', task: '做工细节：放大一处买家会凑近看的地方', text_goal: '确认局部做工' },
  { role: 'dimensions', task: '尺寸判断：买之前先看清有多大', text_goal: '判断大小、容量或适配空间' },
  { role: 'specification', task: '规格核对：参数和实物放在一起看', text_goal: '核对规格是不是自己要的' },
  { role: 'steps', task: '使用动作：展示一个已确认动作及其结果关系', text_goal: '理解如何使用' },
];
const FURTHER: Row = {
  role: 'benefit',
  task: '补充决策证据：从不同视角推进购买判断',
  text_goal: '多知道一个购买理由',
};

/** The tasks of the schedule name no text. */
export function suitsAnyText(task: string): boolean {
  return [...SCHEDULE, FURTHER].some(row => row.task === task);
}

/** More can't be read on a small square. */
const MOST_LINES = 4;

/** Designs the promised main images. Each says something of its own; those that have nothing left to say wait. */
export function addMainImages(suite: Suite, messages: Messages, count: number): void {
  const rows = Array.from({ length: count }, (_, index) => SCHEDULE[index] ?? FURTHER);
  const said: Message[] = [];
  const unsaid = (options: Message[]) => options.filter(option => !isShown(option, said));
  const fresh = (options: Message[]) => unsaid(options).find(option => !messages.isRetold(option, said));
  const say = (option?: Message) => {
    if (option) said.push(option);
    return option;
  };
  const own = rows.map(({ role }) => say(fresh(ownMessages(role, messages, said))));
  const others = otherMessages(messages);
  // Few products are bought for a further table, but it tells more than an image that waits. A single row doesn't.
  const tables = grouped(unsaid(messages.topics.specification), MOST_LINES).filter(
    ({ lines }) => lines.length > 1,
  );

  const shown = (planned: Row, fitting?: Message): Row & Pick<Brief, 'message' | 'waits'> => {
    if (planned.role === 'hero') return { ...planned, message: message('hero', [], []) };
    if (fitting) return { ...planned, message: fitting };
    const substitute =
      planned.role === 'marketing_hero'
        ? undefined
        : say(fresh(others) ?? unsaid(others)[0] ?? unsaid(tables)[0]);
    if (substitute) return { role: substitute.role, ...substituteTask(substitute), message: substitute };
    // What is known about its topic fits no other image, so another reason to buy has to fill this one.
    const row = messages.topics[planned.role as Topic]?.length > 0 ? FURTHER : planned;
    return { ...row, waits: missingFacts(row.role, messages, suite.images) };
  };
  for (const [index, planned] of rows.entries()) {
    const brief = shown(planned, own[index]);
    addSlot(suite, {
      ...brief,
      id: `v2-main-${index + 1}-${brief.role}`,
      kind: 'main',
      change: index === 0 ? '建立整套视觉识别锚点' : '不重复上一张的画面重点',
    });
  }
}

/** What suits an image of the schedule, the best first. */
function ownMessages(role: ImageRole, messages: Messages, said: Message[]): Message[] {
  const { points, features, topics, parts } = messages;
  switch (role) {
    case 'marketing_hero':
      return [
        ...points.filter(point => !isFigure(point)),
        ...features,
        ...topics.usage,
        ...points,
        ...topics.material,
      ].map(option => ({ ...option, role }));
    case 'benefit':
      return praiseFirst(messages);
    case 'detail':
      return [...topics.detail, ...parts];
    case 'dimensions':
    case 'material':
      return whole(topics[role]);
    case 'specification':
      return grouped(
        topics[role].filter(option => !isShown(option, said)),
        MOST_LINES,
      );
    case 'usage':
      return topics.usage;
    case 'steps': {
      // When there are too many, the last one shows the result, and the first ones often not even the product.
      const last = topics.steps.toReversed();
      return [...stepsByFact(topics.steps).flatMap(whole), ...last.filter(isSentence), ...last];
    }
    default:
      return [];
  }
}

/** What can fill any image when nothing is known about its own topic. */
function otherMessages(messages: Messages): Message[] {
  const { usage, material, structure, compatibility, detail } = messages.topics;
  return [praiseFirst(messages), usage, whole(material), structure, whole(compatibility), detail].flat();
}

/** The second half of a long step says nothing without the first one. */
function isSentence({ lines: [line = ''], facts }: Message): boolean {
  return facts.some(({ value }) => factSentences(value).includes(line));
}

function stepsByFact(steps: Message[]): Message[][] {
  return [...Map.groupBy(steps, ({ facts: [fact] }) => fact).values()];
}

/** Nothing when it doesn't fit on one image: a buyer who sees half of the sizes takes them for all. */
function whole(messages: Message[]): Message[] {
  const groups = grouped(messages, MOST_LINES);
  return groups.length === 1 ? groups : [];
}
