/*
 * Adds one hero, up to three main images for selling points, one detail image for the first point,
 * and detail images for the topics to a suite. All of them go through `add`, which leaves the task
 * wording empty, and what can't be made ends up as a decision with its reason.
 */
import { canonicalDigest } from '../../../platform/digest.ts';
import { TOPIC_ORDER } from './fact-topics.ts';
import { grouped, type Message, type Messages, MOST_LINES, message } from './messages.ts';
import { addSlot, type Suite } from './one-image.ts';
import { isShown } from './repeated-texts.ts';

const MOST_POINTS = 3;

/** The images of a product that nobody has promised a number of: as many as it has something to say for. */
export function addUncountedImages(suite: Suite, messages: Messages): void {
  const add = (id: string, kind: 'main' | 'detail', shown: Message) =>
    addSlot(suite, { id, kind, role: shown.role, message: shown, task: '', text_goal: '', change: '' });

  suite.decisions.push(...messages.unreadable);
  add('v2-main-hero', 'main', message('hero', [], []));
  const points: Message[] = [];
  for (const point of messages.points) if (!isShown(point, points)) points.push(point);
  for (const point of points.slice(0, MOST_POINTS))
    add(`v2-main-benefit-${shortDigest(point)}`, 'main', point);

  const [first] = points;
  if (first) add(`v2-detail-benefit-${shortDigest(first)}`, 'detail', first);
  // Only the first point has a detail image, so only that one keeps a topic from repeating it.
  // Messages of earlier topics join the list below.
  const shown = first ? [first] : [];
  for (const topic of TOPIC_ORDER) {
    const told = grouped(
      messages.topics[topic].filter(option => !isShown(option, shown)),
      MOST_LINES,
    );
    for (const said of told) add(`v2-detail-${topic}-${shortDigest(said)}`, 'detail', said);
    shown.push(...told);
    if (told.length === 0)
      suite.decisions.push({ role: topic, reason: '没有这类已确认的商品事实，不做这张图' });
  }
}

function shortDigest({ point, facts, lines }: Message): string {
  // A point with an id keeps its image id when its wording changes. Without a point, another fact
  // or line gives another id.
  const identity = point
    ? point.binding_id || point.id || lines[0]
    : [...facts.map(({ id }) => id), ...lines];
  return canonicalDigest(identity).slice(0, 10);
}
