import type { CommandType, Payload } from '../../contract/commands/index.ts';
import type { ImageStart, JobView } from '../../contract/jobs.ts';
import { messageOf } from '../../platform/failure.ts';
import { startBoundImages } from './bound-images.ts';

/** Serves the commands that plan, make and accept images. */
export interface ImageConnector {
  dispatch(type: string, payload: Payload): Promise<unknown>;
}

interface WorkbenchParts {
  dispatcher(type: string, payload: Payload): Promise<unknown>;
  imageConnector(): ImageConnector;
}

const IMAGE_PROMPT: CommandType = 'sop.image_prompt';
const PLAN_ADOPTION: CommandType = 'sop.preparation_plan_adopt';

/** Answers the `sop.*` commands: images by the connector, everything else by the dispatcher. */
export function createWorkbenchDispatch({ dispatcher, imageConnector }: WorkbenchParts) {
  return async (type: string, payload: Payload): Promise<unknown> => {
    if (type.startsWith('sop.image_') && type !== IMAGE_PROMPT)
      return imageConnector().dispatch(type, payload);

    const result = await dispatcher(type, payload);
    if (type !== PLAN_ADOPTION || payload.defer_production === true) return result;
    const job = result as JobView;
    const image_auto_start = await startedImages(job, imageConnector);
    return image_auto_start ? { ...job, image_auto_start } : job;
  };
}

/** The plan is adopted by now, and stays so whatever becomes of its images. */
async function startedImages(
  job: JobView,
  imageConnector: () => ImageConnector,
): Promise<ImageStart | undefined> {
  try {
    return await startBoundImages(job, imageConnector);
  } catch (error) {
    return { state: 'blocked', error: messageOf(error) };
  }
}
