/*
 * Swaps the texts of an already designed image for other confirmed lines and works out again what
 * depends on them. `withTexts` cleans the lines, traces each to a selling point or fact, takes the
 * role from the first one and builds a message. `contentDesign` turns that message into new
 * content, which is laid over the old composition before `withDesign` puts it into the slot.
 */
import type {
  ImageFact,
  ImageRole,
  ImageSlot,
  SellingPoint,
} from '../../../contract/images/planned-image.ts';
import { confirmedFacts, factText } from '../../../contract/products/confirmed-facts.ts';
import { says } from '../../../contract/products/fact-pieces.ts';
import { EXTREME } from '../../../contract/products/forbidden-words.ts';
import { factsBehind, isSupported } from './claims.ts';
import { contentDesign } from './design-from-texts.ts';
import { isFeature, roleOf, topicOf } from './fact-topics.ts';
import { detailTask, substituteTask, type Task } from './image-purposes.ts';
import { suitsAnyText } from './main-images.ts';
import { type Message, message } from './messages.ts';
import { withDesign } from './one-image.ts';
import { flaw } from './readable-lines.ts';
import { type DirectorInput, identityOf } from './suite.ts';

/**
 * The designed image with these lines as its only texts, each with the fact behind it. Composition and photos stay.
 * Undefined when a line is no confirmed text. A SKU's image always has the SKU's own text.
 */
export function withTexts(
  slot: ImageSlot,
  lines: string[],
  confirmed: Pick<DirectorInput, 'facts' | 'selling_points' | 'sources'>,
): ImageSlot | undefined {
  const design = slot.recipe?.design;
  // Order is kept and doubles go after trimming: [' A ', 'A', ''] becomes ['A'].
  const texts = [...new Set(lines.map(line => line.trim()).filter(line => line !== ''))];
  if (!design || slot.kind === 'sku' || texts.some(text => EXTREME.test(text))) return undefined;
  const [subject] = design.allowed_text_exact;
  // Nothing to show before or after, so the very same slot comes back, not undefined.
  if (texts.length === 0 && subject === undefined) return slot;

  const facts = confirmedFacts(confirmed.facts);
  const shown = facts.filter(({ id }) => slot.fact_ids.includes(id));
  // Facts already bound to the slot are searched first, so they win when several facts say the
  // same.
  const origins = texts.map(text => originOf(text, [...shown, ...facts], confirmed.selling_points ?? []));
  // One line without an origin refuses the whole replacement; no partial result is made.
  if (origins.includes(undefined)) return undefined;
  // With no lines left, the image keeps the facts it had as its evidence.
  const proving = new Set(texts.length > 0 ? origins.flatMap(origin => origin?.facts ?? []) : shown);
  const point = origins[0]?.point;
  // Filtering the confirmed facts puts the evidence in their order and names a fact once, even
  // when two lines rest on it.
  const evidence = facts.filter(fact => proving.has(fact));
  const role = roleFor(slot.role ?? design.role, texts[0], origins[0]);
  const next: Message = { ...message(role, texts, evidence, point), ...(texts.length === 0 && { subject }) };

  // These four describe the old evidence. They are taken out so that they can't outlive it through
  // the spread below.
  const {
    evidence_contract_version: _version,
    claim_class: _class,
    claim_source: _source,
    evidence_mode: _mode,
    ...composition
  } = design;
  const content = contentDesign({
    counted: design.version === 3,
    kind: slot.kind,
    order: slot.order,
    role,
    message: next,
    ...taskFor(slot, next),
    hasPhotos: design.components.some(({ type }) => type === 'photo_evidence'),
  });
  const identity = identityOf(design.visual_dna, facts);
  // `content` comes second so that it overrides the old fields. Lines that `flaw` objects to
  // aren't refused: the reason is handed on as `waits`.
  return withDesign(
    slot,
    { ...composition, ...content },
    { message: next, identity, waits: flaw(role, texts) },
  );
}

interface Origin {
  facts: ImageFact[];
  point?: SellingPoint;
}

function originOf(text: string, facts: ImageFact[], points: SellingPoint[]): Origin | undefined {
  // A selling point must match in full and be supported by the facts; only then is it preferred to
  // a fact.
  const point = points.find(point => factText(point.text) === text && isSupported(point, facts));
  if (point) return { facts: factsBehind(point, facts), point };
  // The label is stripped first: for the field "材质", the text "材质：棉" is looked up as "棉".
  const fact = facts.find(fact => says(fact.value, text.replace(`${fact.field}：`, '')));
  return fact && { facts: [fact] };
}

/** An image about the material that now speaks of a use becomes an image about the use. */
function roleFor(role: ImageRole, text = '', origin?: Origin): ImageRole {
  // Only the first text decides. Hero images keep their role whatever they say.
  const fact = origin?.facts[0];
  if (!fact || role === 'hero' || role === 'marketing_hero') return role;
  if (origin.point || isFeature(fact)) return roleOf('benefit', text);
  return roleOf(topicOf(fact) ?? 'detail', text);
}

/** A task that was written for the old texts doesn't suit new ones. */
function taskFor({ kind, role, recipe }: ImageSlot, next: Message): Task {
  const { main_decision_task: task = '', text_goal = '' } = recipe?.design ?? {};
  if (next.lines.length === 0 || (next.role === role && suitsAnyText(task))) return { task, text_goal };
  return kind === 'detail' ? detailTask(next) : substituteTask(next);
}
