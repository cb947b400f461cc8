import { invokeInBackground } from '../../../kit/command.ts';
import { READ_LIMIT } from '../../../kit/time-limit.ts';
import { useAnswer } from '../../../kit/use-answer.ts';
import type { PlannedJob } from '../../open-product/index.ts';

/** Small pictures of the product's photos, by the photo's id. A photo without one is shown by its name. */
export function usePhotoPictures({ id, revision, preparation }: PlannedJob): ReadonlyMap<string, string> {
  const files = preparation.attachments?.map(({ sha256 }) => sha256);
  const { content } = useAnswer(JSON.stringify([id, files]), async () => {
    const shown = { id, revision, preparation_revision: preparation.revision };
    const { materials } = await invokeInBackground(
      'sop.preparation_image_workbench',
      { ...shown, operation: 'get' },
      READ_LIMIT,
    );
    return new Map(materials.map(({ asset_id, data_url }) => [asset_id, data_url]));
  });
  return content ?? NONE;
}

const NONE: ReadonlyMap<string, string> = new Map();
