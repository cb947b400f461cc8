import type { ImageRole } from '../../../contract/image-suite.ts';
import { grouped, isShown, type Message, type Messages, message } from './messages.ts';
import { missingFacts } from './missing.ts';
import { gestureIn } from './pictures.ts';
import type { Topic } from './roles.ts';
import { addSlot, type Suite } from './slot.ts';
import { substituteTask, type Task } from './wording.ts';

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
  { role: 'dimensions', task: '尺寸判断：让数字和实物对得上', text_goal: '判断大小、容量或适配空间' },
  { role: 'specification', task: '规格核对：参数和实物放在一起看', text_goal: '核对规格是不是自己要的' },
  { role: 'steps', task: '使用动作：展示一个已确认动作及其结果关系', text_goal: '理解如何使用' },
];
const FURTHER: Row = {
  role: 'benefit',
  task: '补充决策证据：从不同视角推进购买判断',
  text_goal: '多知道一个购买理由',
};

/** More can't be read on a small square. */
const MOST_LINES = 4;

/** The fourth image shows the same selling point as the third when there is no other one. */
const SAME_POINT = 3;
const SAME_POINT_TASK = '卖点细节：从另一镜头展示同一利益点的实物依据';

/** Designs the promised main images. Each says something of its own; those that have nothing left to say wait. */
export function addMainImages(suite: Suite, messages: Messages, count: number): void {
  const rows = Array.from({ length: count }, (_, index) => SCHEDULE[index] ?? FURTHER);
  const said: Message[] = [];
  const take = (options: Message[]) => {
    const fresh = options.find(option => !isShown(option, said, messages.noun));
    if (fresh) said.push(fresh);
    return fresh;
  };
  const own = rows.map((row, index) => take(ownMessages(row.role, index, messages, said)));
  const { usage, material, structure, compatibility, detail } = messages.topics;
  const others = [
    ...messages.features,
    ...usage,
    ...whole(material),
    ...structure,
    ...whole(compatibility),
    ...detail,
  ];

  for (const [index, planned] of rows.entries()) {
    const id = `v2-main-${index + 1}`;
    const shared = {
      kind: 'main' as const,
      change: index === 0 ? '建立整套视觉识别锚点' : '不重复上一张的画面重点',
    };
    if (planned.role === 'hero') {
      addSlot(suite, { ...shared, ...planned, id: `${id}-hero`, message: message('hero', [], []) });
      continue;
    }
    const proof = index === SAME_POINT && !own[index] ? take(proofs(own[index - 1], messages)) : undefined;
    const fitting = own[index] ?? proof;
    const substitute =
      fitting || planned.role === 'marketing_hero'
        ? undefined
        : take([...rotated(messages.points, index), ...others]);
    // What is known about its topic fits no other image, so another reason to buy has to fill this one.
    const isUsedUp = !fitting && messages.topics[planned.role as Topic]?.length > 0;
    const row = isUsedUp ? FURTHER : planned;
    const task = substitute ? substituteTask(substitute) : proof ? { ...row, task: SAME_POINT_TASK } : row;
    const role = substitute?.role ?? row.role;
    addSlot(suite, {
      ...shared,
      ...task,
      id: `${id}-${role}`,
      role,
      message: fitting ?? substitute,
      ...(!fitting && !substitute && { waits: missingFacts(row.role, messages, suite.images) }),
    });
  }
}

function ownMessages(role: ImageRole, index: number, messages: Messages, said: Message[]): Message[] {
  const { points, features, topics, parts } = messages;
  switch (role) {
    case 'marketing_hero':
      return [...points, ...features, ...topics.usage, ...topics.material].map(option => ({
        ...option,
        role,
      }));
    case 'benefit':
      return [...rotated(points, index), ...features];
    case 'detail':
      return [...topics.detail, ...parts];
    case 'dimensions':
    case 'material':
      return whole(topics[role]);
    case 'specification':
      return grouped(
        topics[role].filter(option => !isShown(option, said, messages.noun)),
        MOST_LINES,
      );
    case 'usage':
      return topics.usage;
    case 'steps':
      // A step that a hand can show tells more than "擦干净".
      return topics.steps.toSorted((a, b) => Number(isDrawn(b)) - Number(isDrawn(a)));
    default:
      return [];
  }
}

/** Nothing when it doesn't fit on one image: a buyer who sees half of the sizes takes them for all. */
function whole(messages: Message[]): Message[] {
  const groups = grouped(messages, MOST_LINES);
  return groups.length === 1 ? groups : [];
}

/** What else the facts behind a selling point say. */
function proofs(shown: Message | undefined, { features, topics }: Messages): Message[] {
  if (!shown?.point) return [];
  return [features, ...Object.values(topics)]
    .flat()
    .filter(({ facts }) => facts.some(fact => shown.facts.includes(fact)))
    .map(({ lines, facts }) => message('benefit', lines, facts));
}

function isDrawn({ lines: [text = ''] }: Message): boolean {
  return gestureIn(text, true) !== undefined;
}

function rotated<T>(list: T[], start: number): T[] {
  const first = list.length > 0 ? start % list.length : 0;
  return [...list.slice(first), ...list.slice(0, first)];
}
