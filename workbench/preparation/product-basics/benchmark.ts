/*
 * Turns a product page that was read, or the failure to read it, into the benchmark record of a
 * product. `saveBenchmark` decides between keeping the previous record, noting a failure and
 * building a new one through `benchmarkProfile`. Every record starts with all categories
 * unavailable, and only what the page really contains fills some of them.
 */
import { asList, asText, isRecord } from '../../../contract/payload.ts';
import {
  type BenchmarkCategory,
  type BenchmarkEntry,
  type BenchmarkReference,
  type ReadyBenchmark,
  TEN,
} from '../../../contract/products/category-and-benchmark.ts';
import type { ProductReference } from '../../../contract/products/marketplace-product.ts';
import { writtenDigest } from '../../../platform/digest.ts';
import { refuse } from '../../../platform/refusal.ts';

/**
 * Says which categories each part of a listing may draw on. It may name categories that stay
 * unavailable, as those for selling points do here. Records get a clone, so changing one can't
 * alter this table.
 */
const ROUTING: ReadyBenchmark['routing'] = {
  classification: ['title_metadata_reference'],
  title: ['title_keyword_reference'],
  selling_points: ['selling_point_reference', 'selling_point_evidence_reference', 'scene_audience_reference'],
  description: ['description_structure_reference'],
  hero: ['hero_visual_reference'],
  detail: ['detail_visual_reference'],
  sku: ['sku_visual_reference'],
  video: ['video_reference'],
};

/**
 * The benchmark to store after a page was read, or after that has failed. A page that was read before isn't replaced
 * unless the seller wants it read again.
 */
export function saveBenchmark(
  previous: BenchmarkReference | null | undefined,
  {
    url,
    profile,
    error,
    rerun = false,
  }: { url?: unknown; profile?: unknown; error?: unknown; rerun?: boolean },
): BenchmarkReference {
  // Both levels come from outside and are checked first. Without a usable source, its address is
  // simply absent.
  const source = isRecord(profile) && isRecord(profile.source) ? profile.source : {};
  const address = (asText(url) || asText(source.url)).trim();
  // No address means that nothing new was read: the previous record stays, and without one the
  // request is refused.
  if (!address) {
    if (!previous) throw refuse('Benchmark URL不能为空', 400);
    return structuredClone(previous);
  }
  // A failed record doesn't count as read, so the same address can be tried again without `rerun`.
  const lastRead = previous?.status === 'ready' ? structuredClone(previous) : undefined;
  // Comes before the check for an error. Without `rerun`, a failure for an address that was read
  // already changes nothing.
  if (lastRead?.url === address && !rerun) return lastRead;

  if (error) {
    return {
      version: 1,
      kind: 'benchmark_reference_profile',
      url: address,
      status: 'failed',
      error: String(error),
      permissions: { read: false, store: true, derive_product_category: false, copy_hard_facts: false },
      categories: unavailable(),
      ...(lastRead && ({ last_successful_profile: lastRead } satisfies Partial<BenchmarkReference>)),
    };
  }
  // The profile has to be of the requested page. This also refuses a missing profile, whose
  // address is undefined.
  if (source.url !== address) throw refuse('Benchmark来源未通过同次读取校验');
  return benchmarkProfile(profile as ProductReference);
}

/** What the seller may learn from a product page that was read. */
export function benchmarkProfile(page: ProductReference): ReadyBenchmark {
  // The digest covers the categories alone, so details of the source such as its capture time
  // don't enter it.
  const categories = learnedFrom(page);
  return {
    version: 1,
    kind: 'benchmark_reference_profile',
    url: page.source.url,
    status: 'ready',
    source: structuredClone(page.source),
    permissions: { read: true, store: true, derive_product_category: true, copy_hard_facts: false },
    routing: structuredClone(ROUTING),
    categories,
    digest: writtenDigest(categories),
  };
}

function learnedFrom({ source, reference_images, ...page }: ProductReference) {
  const title = asText(page.title);
  const description = asText(page.description);
  const categories = unavailable();
  const learn = (
    category: BenchmarkCategory,
    status: BenchmarkEntry['status'],
    item: BenchmarkEntry['items'][number],
    permission: BenchmarkEntry['permission'] = 'reference_direction_only',
  ) => {
    // Replaces the whole entry, so a category has one item at most.
    categories[category] = { status, items: [item], source_refs: [source.url], permission };
  };
  // One title serves two categories: as bare metadata and as a source of keywords.
  if (title) {
    learn('title_metadata_reference', 'metadata_only', { title, note: '仅有标题文字' }, 'reference_only');
    learn('title_keyword_reference', 'reference', { title, mode: 'KEYWORD_REFERENCE' }, 'reference_only');
  }
  if (description)
    learn('description_structure_reference', 'reference', { description, mode: 'STRUCTURE_REFERENCE' });
  const note = '仅有图片元数据，未分析构图或色调';
  // Only the number of images is learned. Three main images give `count: 3`, and with none the
  // category stays unavailable.
  const { length: main } = asList(reference_images?.main);
  const { length: detail } = asList(reference_images?.detail);
  if (main > 0) learn('hero_visual_reference', 'metadata_only', { count: main, note });
  if (detail > 0) learn('detail_visual_reference', 'reference', { count: detail, note });
  categories.video_reference.reason = 'reader未读取视频内容';
  return categories;
}

function unavailable(): BenchmarkReference['categories'] {
  // Each category needs an entry of its own. With a shared one, the reason set for the video would
  // show up in all of them.
  const entry = (): BenchmarkEntry => ({
    status: 'unavailable',
    items: [],
    source_refs: [],
    permission: 'reference_only',
  });
  return Object.fromEntries(TEN.map(category => [category, entry()])) as BenchmarkReference['categories'];
}
