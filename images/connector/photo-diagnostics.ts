/*
 * Reads the photos of an open order again from disk, one after another, and compares each with its
 * recorded sha256. Every photo ends up in the list in its original order, with either a thumbnail
 * or an error. That list feeds the diagnostics, which are stored and returned together with it.
 */
import { join } from 'node:path';
import type { SourcePhotos } from '../../contract/images/source-images.ts';
import { readUnchanged } from '../../platform/digest.ts';
import { messageOf } from '../../platform/failure.ts';
import { replaceFile } from '../../platform/files.ts';
import { nativeImage } from '../../platform/images.ts';
import { refuse } from '../../platform/refusal.ts';
import { thumbnailOf } from '../../platform/thumbnails.ts';
import { imageDiagnostics, sourceImages } from '../design/photos/sop-source-images.ts';
import type { Connector } from './connector-options.ts';
import { readOpenOrder } from './product-order.ts';

/** The photos of an order as they are now, and why some of them can't be used. */
export async function sourceImageDiagnostics(
  id: string,
  request_id: string,
  connector: Connector,
): Promise<SourcePhotos> {
  const { job, request } = await readOpenOrder(connector, id, request_id);
  const source_images: SourcePhotos['source_images'] = [];
  for (const photo of sourceImages(request.input)) {
    try {
      const bytes = await readUnchanged(photo.path, photo.sha256);
      // Thrown inside the try on purpose: it becomes this photo's error, and the remaining photos
      // are still read.
      if (!bytes) throw refuse('照片已被改动或删除');
      source_images.push({ ...photo, thumbnail: await thumbnailOf(await nativeImage.decode(bytes)) });
    } catch (error) {
      source_images.push({ ...photo, thumbnail: null, error: messageOf(error) });
    }
  }
  const diagnostics = imageDiagnostics(job, request, source_images);
  // The file name is the same for all orders, so each call replaces the previous diagnostics. If
  // writing fails, the caller gets no result either.
  await replaceFile(
    join(connector.state, 'image-connector/source-diagnostics.json'),
    JSON.stringify(diagnostics, null, 2),
  );
  return { source_images, diagnostics };
}
