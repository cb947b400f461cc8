/*
 * Builds the state of a round for tests out of a short list of differences. Ids come from the
 * position of a link, and titles, images and SKUs are then keyed by them, so the parts fit each
 * other. `more` is spread last and replaces whole top-level fields: passing `images` drops all the
 * images built here.
 */
import type {
  ImageSlot,
  ImageSlotRequest,
  MultiLinkPlanState,
  WorkState,
} from '../../contract/rounds/state.ts';

/** What differs in a link from one that is complete. */
export interface TestLink {
  active?: boolean;
  /**
   * A state given here also empties the current title, even when it is `completed`.
   */
  title?: WorkState;
  sku?: WorkState;
  /** By the number of the image. Its place is then empty. */
  missing?: Record<number, Partial<ImageSlotRequest>>;
  flow?: 'idle' | 'running' | 'paused';
}

/** A round for tests. Its links are complete but for what is said, and have two images. */
export function testRound(
  links: TestLink[] = [{}],
  more: Partial<MultiLinkPlanState> = {},
): MultiLinkPlanState {
  const ids = links.map((_, index) => `link-${index + 1}`);
  // Turns the list into a record by link id: two links give the keys `link-1` and `link-2`, in
  // that order.
  const byLink = <T>(make: (link: TestLink, index: number) => T) =>
    Object.fromEntries(links.map((link, index) => [ids[index], make(link, index)]));
  return {
    plan_id: 'plan',
    revision: 1,
    parent_record_id: 'product',
    product_title: '马克杯',
    created_at: '',
    source_notice: '',
    source_blocked: false,
    frozen: false,
    planned: false,
    links: links.map((link, index) => ({
      link_id: ids[index] as string,
      display_index: index + 1,
      active: link.active ?? true,
    })),
    title: {
      links: byLink(({ title }, index) => ({
        status: { status: title ?? 'completed', error: '' },
        current_title: title ? '' : `标题${index + 1}`,
        versions: [],
        current_version_id: '',
        request: null,
      })),
    },
    images: {
      links: byLink(({ missing = {}, flow = 'idle' }) => ({
        slots: [1, 2].map(place => testSlot(place, missing[place])),
        order: ['image-1', 'image-2'],
        scheduler: { state: flow },
      })),
    },
    sku: {
      links: byLink(({ sku }) => ({
        status: { status: sku ?? 'completed', error: '' },
        revision: 1,
        preparation_revision: 1,
        rows: [],
        failures: [],
      })),
    },
    manual_changes: {},
    ...more,
  };
}

/**
 * Being given `missing` is what empties the place, even if it is `{}`. With `missing: { 2: {} }`,
 * place 1 has `version-1` as its current version, while place 2 has no version although its
 * request is completed.
 */
function testSlot(display_index: number, missing?: Partial<ImageSlotRequest>): ImageSlot {
  const version_id = `version-${display_index}`;
  return {
    slot_id: `image-${display_index}`,
    display_index,
    label: '',
    similarity_reminder: '',
    notice: '',
    versions: missing ? [] : [{ version_id, source: 'model', sha256: '' }],
    current_version_id: missing ? '' : version_id,
    request: testRequest(missing),
  };
}

/**
 * What is passed wins over the defaults; without it, the request is completed and has no error.
 */
export function testRequest(part: Partial<ImageSlotRequest> = {}): ImageSlotRequest {
  // `as const` keeps the state a literal type instead of a plain string.
  const outcome = { state: 'completed', error: '' } as const;
  return { request_id: 'request', ...outcome, ...part };
}
