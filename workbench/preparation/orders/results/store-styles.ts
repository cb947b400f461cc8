/*
 * Checks delivered images against the store styles of their order, and throws at the first one
 * that fails. The receipt must repeat the styles of the order before any file is read. An order
 * without styles needs no reports.
 */
import type { DeliveredAsset, ProductionInput } from '../../../../contract/products/orders.ts';
import { verify } from '../../../../images/local/sop-store-style-quality.ts';
import { readUnchanged, release, same, writtenDigest } from '../../../../platform/digest.ts';
import { insideFolder } from '../../../../platform/files.ts';
import { refuse } from '../../../../platform/refusal.ts';
import type { Work } from '../../work.ts';

/**
 * Fails when images don't look as their stores want them. Whoever has made them says that they do, and their pixels are
 * compared with that.
 */
export async function requireStyles(
  { body }: Work,
  { style_profiles }: ProductionInput,
  images: DeliveredAsset[],
  folder: string,
): Promise<void> {
  // Absent and null styles count as equal, so a receipt may leave them out when the order has
  // none.
  if (!same(body.style_profiles ?? null, style_profiles ?? null))
    throw refuse('图片回执的店铺风格与图片请求不一致');
  const [profile] = style_profiles ?? [];
  if (!profile) return;
  // The digest covers the whole list, although only the first profile's visual is compared.
  const profile_digest = writtenDigest(style_profiles);
  for (const {
    kind,
    path,
    source: method = '',
    style_review,
    sha256: asset_sha256,
    width,
    height,
  } of images) {
    // Certificates need no style report.
    if (kind === 'qualification') continue;
    const bytes = await readUnchanged(insideFolder(folder, path), asset_sha256);
    if (!bytes) throw refuse('图片类型或哈希不匹配');
    await verify(style_review, {
      visual: profile.visual,
      profile_digest,
      asset_sha256,
      method,
      width,
      height,
      bytes,
    });
    release(bytes);
  }
}
