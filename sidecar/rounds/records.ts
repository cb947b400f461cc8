import type { DraftForm } from '../../contract/listings/drafts.ts';
import { requiredText } from '../../contract/payload.ts';
import type { SkuRulesPreview } from '../../contract/rounds/frozen-source.ts';
import type { RoundImageRequest } from '../../contract/rounds/images.ts';
import type { LinkPreparation } from '../../contract/rounds/sku-texts.ts';
import type { RoundSource } from '../../contract/rounds/source.ts';
import type {
  ImageSlot,
  ImageSlotRequest,
  ImageVersion,
  RoundComponent,
  SkuEntry,
  TextStatus,
  TitleEntry,
} from '../../contract/rounds/state.ts';
import type { SkuDimension } from '../../contract/skus/texts.ts';
import type { Kind, Records } from '../database.ts';
import { refuse } from '../refusal.ts';
import { type LinkSummary, summaryOf } from './link-summary.ts';

/** A round, without its links. */
export interface StoredRound {
  plan_id: string;
  parent_record_id: string;
  store_record_ids: string[];
  created_at: string;
  /** It began with the content of an earlier one. */
  copied?: boolean;
  /** Counts all changes of the round and its links. */
  revision: number;
  link_ids: string[];
  source: FrozenSource;
  /** Something in it waits for its turn, or for an answer. */
  working: boolean;
  /** It was started, or waits for its time. So nothing in it changes any more. */
  frozen?: boolean;
  /** What the table of the day shows of its links. Older rounds have it after their next change. */
  summaries?: Record<string, LinkSummary>;
}

/** The product as it was when the round began. */
export interface FrozenSource
  extends Pick<RoundSource, 'source_digest' | 'title' | 'product_code' | 'selling_points'> {
  /** Its first main images. They stay in the draft's folder. */
  references: { asset_id: string; draft_id: string; file: string; sha256: string; name: string }[];
  /** Only of a product that was prepared: its job, and what the confirmed facts call it. */
  prepared?: { job_id: string; names: string[] };
}

export interface StoredLink {
  plan_id: string;
  link_id: string;
  display_index: number;
  active: boolean;
  /** The components that were asked for. */
  begun: RoundComponent[];
  /** `is_outdated`: the product's facts have changed since. */
  title: TitleEntry & { staged?: string; is_outdated?: true };
  images: {
    slots: StoredSlot[];
    order: string[];
    paused: boolean;
    changes: { slot_id: string; version_id: string; request: StoredRequest }[];
    /** Requests under way whose place got another new image. They may be paid, so their images are fetched all the same. */
    superseded: { slot_id: string; request: StoredRequest }[];
  };
  sku: {
    status: TextStatus;
    failures: SkuEntry['failures'];
    left: SkuDimension[];
    asked: SkuAsked | null;
    /** Changed texts wait for the seller. */
    staged: boolean;
  };
}

export interface StoredSlot extends Omit<ImageSlot, 'versions' | 'request' | 'similarity_reminder'> {
  versions: StoredVersion[];
  request: StoredRequest;
  /** A person has seen that it resembles another one. */
  accepted: boolean;
}

export interface StoredVersion extends ImageVersion {
  /** Below the project root, with slashes. */
  path: string;
}

export interface StoredRequest extends ImageSlotRequest {
  /** What the host gets when nothing is heard for `wait_ms`: it orders the image, or looks what has become of it. */
  next: 'order' | 'query' | null;
  wait_ms: number;
  /** When it was made, or when the host last told anything about it, in Unix milliseconds. */
  heard_at: number;
  /** When it last left. */
  ordered_at: number;
  /** How often it has failed, together with the refused request whose place it takes. */
  tries: number;
  /** The seller doesn't want the image any more, unless it is paid already. */
  given_up: boolean;
}

/** Proposed words on their way into a link's texts. */
export interface SkuAsked {
  /** The host only says so far whether the confirmed facts allow them. */
  judging?: boolean;
  request_id: string;
  token: string;
  dimension: SkuDimension;
  heard_at: number;
}

/** The SKU texts of a link, apart from the rest because they are large. */
export interface StoredTexts extends TextsOfLink {
  /** Texts and preparation change together. */
  revision: number;
  /** What was adopted last, while other texts wait for the seller. */
  adopted: TextsOfLink | null;
  /** The last one that the host has made. */
  rules_preview?: SkuRulesPreview;
}

export interface TextsOfLink {
  form: DraftForm;
  preparation: LinkPreparation;
}

/** What the host was asked for. It stays: an answer is taken at any time, and the same request always has the same words. */
export interface SentOrder {
  /** Of its lines, the newest one last. */
  tokens: string[];
  order: RoundImageRequest;
}

/** A simulation has its own. Otherwise the next start without it would go on with them, and pay for their images. */
export const ROUNDS: Kind<StoredRound> = {
  name: process.env.VENDARA_IMAGE_SIMULATION ? 'simulated_rounds' : 'rounds',
};
const LINKS: Kind<StoredLink> = { name: 'round_links' };
const TEXTS: Kind<StoredTexts> = { name: 'round_texts' };
const REQUESTS: Kind<SentOrder> = { name: 'round_image_requests' };

export const NOTHING_ASKED: StoredRequest = {
  request_id: '',
  state: 'waiting',
  error: '',
  next: null,
  wait_ms: 0,
  heard_at: 0,
  ordered_at: 0,
  tries: 0,
  given_up: false,
};

/** Nothing is asked for, because there is an image. */
export const HAS_IMAGE: StoredRequest = { ...NOTHING_ASKED, state: 'completed' };

/** Oldest first. */
export function readRounds(records: Records): readonly StoredRound[] {
  return records.readAll(ROUNDS);
}

/** Undefined for a round of a simulation, and the other way round. */
export function readRound(records: Records, plan_id: string): StoredRound | undefined {
  return records.read(ROUNDS, plan_id);
}

export function findRound(records: Records, payload: object): StoredRound {
  const round = records.read(ROUNDS, requiredText(payload, 'plan_id'));
  if (!round) throw refuse('这些链接已不存在，请重新打开商品', 'not_found');
  return round;
}

export function findLink(records: Records, payload: object): StoredLink {
  const { plan_id } = findRound(records, payload);
  const link = readLink(records, plan_id, requiredText(payload, 'link_id'));
  if (!link) throw refuse('这个链接已不存在，请重新打开商品', 'not_found');
  return link;
}

export function findSlot({ images }: StoredLink, payload: object): StoredSlot {
  const id = requiredText(payload, 'slot_id');
  const slot = images.slots.find(({ slot_id }) => slot_id === id);
  if (!slot) throw refuse('这张图片已不存在，请重新打开商品', 'not_found');
  return slot;
}

export function readLink(records: Records, plan_id: string, link_id: string): StoredLink | undefined {
  const link = records.read(LINKS, `${plan_id}:${link_id}`);
  if (!link || link.sku.staged !== undefined) return link;
  // Earlier versions only had it in the texts.
  return { ...link, sku: { ...link.sku, staged: readTexts(records, link).adopted !== null } };
}

export function linksOf(records: Records, { plan_id, link_ids }: StoredRound): StoredLink[] {
  return link_ids.flatMap(id => readLink(records, plan_id, id) ?? []);
}

export function readTexts(records: Records, { plan_id, link_id }: LinkId): StoredTexts {
  return records.read(TEXTS, `${plan_id}:${link_id}`) as StoredTexts;
}

type LinkId = Pick<StoredLink, 'plan_id' | 'link_id'>;

export function saveRound(records: Records, round: StoredRound): void {
  records.write(ROUNDS, round.plan_id, round);
}

/** Every change of a link is one of its round. */
export function saveLink(records: Records, link: StoredLink): void {
  records.write(LINKS, `${link.plan_id}:${link.link_id}`, link);
  const round = findRound(records, link);
  const summaries = { ...summariesOf(records, round), [link.link_id]: summaryOf(link) };
  saveRound(records, { ...round, revision: round.revision + 1, working: true, summaries });
}

/** The table is read every two seconds. It would be slow if it read all links. */
export function summariesOf(records: Records, round: StoredRound): Record<string, LinkSummary> {
  return (
    round.summaries ??
    Object.fromEntries(linksOf(records, round).map(link => [link.link_id, summaryOf(link)]))
  );
}

export function saveTexts(records: Records, { plan_id, link_id }: LinkId, texts: StoredTexts): void {
  records.write(TEXTS, `${plan_id}:${link_id}`, texts);
}

/** Begins what was asked for and still waits. What has begun isn't begun again. */
export function begin(link: StoredLink, components: readonly RoundComponent[]): StoredLink {
  return { ...link, begun: [...new Set([...link.begun, ...components])] };
}

export function keepOrder(records: Records, sent: SentOrder): void {
  records.write(REQUESTS, sent.order.request_id, sent);
}

export function readOrder(records: Records, requestId: string): SentOrder | undefined {
  return records.read(REQUESTS, requestId);
}
