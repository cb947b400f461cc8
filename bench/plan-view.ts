/*
 * Measures how long a page waits for a large planned product and how much room it takes on disk.
 * Both figures start from the same project folder, which a service fills step by step: job,
 * photos, draft, adopted plan, then the request for images. That service has ended before the
 * folder is handed on, so the program that opens it afterwards reads everything from the files.
 */
import { randomUUID } from 'node:crypto';
import { rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { startService } from '../host/sop-api/test-service.ts';
import { freezeSources } from '../images/design/photos/sop-source-images.ts';
import type { PlannedProduct } from '../images/plans/planned-product.ts';
import { saveAs, saveCurrent } from '../images/plans/sop-image-plan-library/index.ts';
import { operate, promote } from '../images/plans/sop-image-workbench/index.ts';
import { pageOf } from '../platform/desktop/index.ts';
import { bytesDigest } from '../platform/digest.ts';
import { replaceFile } from '../platform/files.ts';
import { openProgram, projectFolder } from '../tests/setup/program.ts';
import { takeSnapshot } from '../workbench/plan/adopted-draft.ts';
import { capture } from '../workbench/plan/p6-product-plan-dependencies.ts';
import { planHash } from '../workbench/plan/plan-hashes.ts';
import { executionReadyPlan } from '../workbench/plan/sop-product-plan/index.ts';
import { testPhoto } from '../workbench/preparation/files/test-photos.ts';
import { normalizedDraft } from '../workbench/preparation/record.ts';
import { confirmationOf, READY_FORM, readyPreparation } from '../workbench/preparation/test-product.ts';
import { largeProduct } from './large-product.ts';

/**
 * Odd, so that the median is a time that was really measured: index 20 of the 41 sorted times,
 * with 20 on either side.
 */
const ROUNDS = 41;
const SAVED_VERSIONS = ['春节版', '夏季版', '礼盒版', '简洁版'];

/**
 * The time from a page's question to its answer when it reads a product again, in milliseconds. The product is a large one
 * whose images are being made, and nothing has changed.
 */
export async function planViewFigure(): Promise<number> {
  const { root, id } = await writePlannedProduct();
  const program = await openProgram(root);
  const page = await pageOf(program.window);
  await page.waitForSelector('main[data-action-page=home] .run-counter');
  // The clock runs inside the page, so puppeteer's own messages aren't counted. The function can't
  // see this module's variables there, so the ID and the number of rounds are passed in.
  const times = await page.evaluate(
    async (id, rounds) => {
      const times: number[] = [];
      while (times.length < rounds) {
        const began = performance.now();
        await window.listingApp.invoke('sop.get', { id });
        times.push(performance.now() - began);
      }
      return times;
    },
    id,
    ROUNDS,
  );
  await program.end();
  return times.toSorted((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? Number.NaN;
}

/** The room that such a product takes in the file of all jobs, in KB. */
export async function planSizeFigure(): Promise<number> {
  const { root } = await writePlannedProduct();
  const { size } = statSync(join(root, 'runtime/sop-api/jobs.json'));
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  return size / 1024;
}

/** A product with 100 SKUs whose plan was adopted. Its 123 images were ordered, and it has earlier versions of them. */
export async function writePlannedProduct(): Promise<{ root: string; id: string }> {
  const root = projectFolder();
  const { service, route, invoke, end } = await startService(root);
  const { id, builder_id = '' } = await route('POST', 'preparation-jobs', {
    name: '折叠收纳箱',
    external_request_id: 'bench',
  });
  const product = largeProduct();
  const photos = product.preparation.attachments ?? [];
  // Sets each digest on the attachment itself, so product.preparation carries it too. It must fit
  // the bytes written to the job's folder.
  for (const [shade, photo] of photos.entries()) {
    const bytes = Buffer.from((await testPhoto(photo.name, { shade })).data, 'base64');
    photo.sha256 = bytesDigest(bytes);
    await replaceFile(join(root, 'runtime/sop-api/jobs', id, photo.relative ?? ''), bytes);
  }
  // largeProduct froze its sources before the photos had these digests, so they are frozen again.
  product.sources = freezeSources(photos);
  const { revision } = await invoke('builder.get', { id: builder_id });
  const { category1, category2, category3 } = READY_FORM;
  const form = { ...product.form, category1, category2, category3 };
  const draft = normalizedDraft(await invoke('builder.save', { id: builder_id, revision, form }));

  // One object from here to the save: adoptPlan writes the plan into it, then the confirmation is
  // added. Saving it earlier would store a job without them.
  const preparation = { ...readyPreparation(), ...product.preparation };
  adoptPlan({ ...product, id, preparation, form: draft.form }, builder_id);
  preparation.confirmed = confirmationOf(preparation, draft);
  await service.inTurn(id, save => save({ preparation }));
  // The request names the revisions of the draft and the preparation as just saved, so it has to
  // come last.
  const shown = { revision: draft.revision, preparation_revision: preparation.revision };
  await route('POST', `preparation-jobs/${id}/request`, { ...shown, module: 'images' });
  await service.close();
  await end();
  return { root, id };
}

/**
 * Returns nothing: the result is the operation_plan that it sets on the product's preparation,
 * which the caller must save.
 */
function adoptPlan(product: PlannedProduct, builder_id: string): void {
  const { id, preparation, form, sources: source_images } = product;
  let { draft } = operate(product, { operation: 'create', image_system_version: 2 }, { capture });
  if (!draft) throw new Error('The product has no images');
  // Each round goes on from the draft that the one before returned. Starting from the first draft
  // each time would lose the versions saved in between.
  for (const plan_name of SAVED_VERSIONS)
    draft = saveAs(product, draft, { plan_name, operation_id: randomUUID() }, { capture }).image_draft;
  const { proposed, ...plan } = promote(product, draft, { capture });
  // The proposal keeps only its texts. Its images and detail plan stay in the adopted plan, so
  // they aren't written twice here.
  const { images: _images, detail_plan: _details, ...texts } = proposed ?? {};
  const adopted = { ...proposed, source_images };
  const adopted_at = new Date().toISOString();
  const revision = 1;
  // The execution plan and the adopted version both get this ID, "<job>:plan:1", and so refer to
  // the same version.
  const plan_version_id = `${id}:plan:${revision}`;
  preparation.operation_plan = {
    ...plan,
    revision,
    state: '已采用方案',
    proposed: texts,
    adopted,
    adopted_at,
    execution_ready_plan: executionReadyPlan({ planVersionId: plan_version_id, state: 'adopted' }),
    adopted_version: {
      id: plan_version_id,
      revision,
      adopted_at,
      builder_id,
      plan_hash: planHash(adopted),
      builder_snapshot: takeSnapshot(adopted, form, true),
    },
  };
  // Needs the operation_plan set above, since it takes the image draft from there.
  saveCurrent(product, preparation.operation_plan.image_draft);
}
