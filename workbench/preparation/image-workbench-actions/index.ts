import type { AnswerTo, ContentOf } from '../../../contract/commands/on-products.ts';
import { asText } from '../../../contract/payload.ts';
import { NOT_UNDERSTOOD } from '../../../contract/recognized-messages.ts';
import { refuse } from '../../../platform/refusal.ts';
import { materialsOf } from '../files/photo-previews.ts';
import { viewProduct } from '../product-view.ts';
import { requireProduct } from '../record.ts';
import { type Action, change } from '../work.ts';
import { editImages, generateImages, type Outcome, readImages } from './edit-images.ts';
import { startProduction, wordsToConfirm } from './start.ts';
import { saveVersion, switchVersion } from './versions.ts';

/** What the seller can do with the images that are planned for a product. */
const OPERATIONS: Record<ContentOf<'image_workbench'>['operation'], Action<Outcome>> = {
  get: readImages,
  create: change(editImages('create')),
  save: change(editImages('save')),
  generate: change(generateImages),
  start: change(startProduction),
  // The same request again is answered even when the product has changed since. So this checks itself.
  save_as: change(saveVersion, 'own'),
  switch: change(switchVersion),
};

/** Each answer has the product as it is then, its photos, and what the operation says beside that. */
export const workOnImages: Action<AnswerTo<'image_workbench'>> = async (services, id, body) => {
  const name = asText(body.operation);
  const operations: Record<string, Action<Outcome>> = OPERATIONS;
  const operation = Object.hasOwn(operations, name) && operations[name];
  if (!operation) throw refuse(NOT_UNDERSTOOD, 400);
  const result = await operation(services, id, body);
  const job = services.jobs.get(id);
  requireProduct(job);
  const [view, materials] = await Promise.all([viewProduct(services, job), materialsOf(services, job)]);
  return { ...view, ...result, materials, words_to_confirm: wordsToConfirm(job.preparation) };
};
