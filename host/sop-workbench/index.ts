import { COMMANDS, type CommandType, type Payload } from '../../contract/commands/index.ts';
import { IMAGE_EXTENSIONS } from '../../contract/image-formats.ts';
import type { Desktop } from '../../platform/desktop/index.ts';
import { chooseConfirmationRecord } from '../router/confirmation-record.ts';
import type { Router } from '../router/index.ts';
import { PREPARATION_PATH } from '../sop-api/neighbours.ts';
import { refuse } from '../sop-api/refusal.ts';
import type { ListingJobService } from '../sop-api/service.ts';
import { importChosenManifest, importSampleManifest } from './manifest-import.ts';
import { downloadTemplate } from './template-download.ts';

export interface DispatcherOptions {
  /** The project root. */
  root: string;
  /** What ships beside the program. */
  resources: string;
  service: ListingJobService;
  invoke: Router['invoke'];
  desktop: Pick<Desktop, 'chooseFiles' | 'chooseSaveTarget'>;
  productEntry: ProductEntry;
  imagePrompt(payload: Payload): Promise<unknown>;
}

/** Where a new product comes in: from a source, a filled-in template or a reference page. */
export interface ProductEntry {
  source(payload: Payload): Promise<unknown>;
  start(payload: Payload): Promise<unknown>;
  templatePreview(payload: Payload): Promise<unknown>;
  referencePreview(payload: Payload): Promise<unknown>;
}

type Answer = (payload: Payload) => Promise<unknown>;

const JOBS_PATH = '/api/v1/listing-jobs';
const SKU_COPY_PATH = '/api/v1/builder-sku-copy';
const JOB_ID = /^[a-f0-9]{64}$/;
const PREPARATION = 'sop.preparation_';

/** Answers the workbench's commands. Jobs take turns in the service, so an open dialog holds up nobody else. */
export function createDispatcher(
  options: DispatcherOptions,
): (type: string, payload: Payload) => Promise<unknown> {
  const { service, desktop, productEntry } = options;

  const commands: Partial<Record<CommandType, Answer>> = {
    'sop.list': () => service.route('GET', JOBS_PATH),
    'sop.get': ({ id }) => service.route('GET', `${JOBS_PATH}/${jobId(id)}`),
    'sop.check': ({ id, revision }) => post(`${JOBS_PATH}/${jobId(id)}/check`, { revision }),
    'sop.execute': ({ id, revision }) => post(`${JOBS_PATH}/${jobId(id)}/execute`, { revision }),
    'sop.import': () => importChosenManifest(options),
    'sop.sample': () => importSampleManifest(options),

    'sop.product_sources': payload => productEntry.source(payload),
    'sop.product_template_preview': payload => productEntry.templatePreview(payload),
    'sop.product_template_download': payload => downloadTemplate(options, payload),
    'sop.product_reference_preview': payload => productEntry.referencePreview(payload),
    'sop.plan_start': payload => productEntry.start(payload),
    'sop.image_prompt': payload => options.imagePrompt(payload),

    'sop.builder_publish_check': payload => post('/api/v1/builder-publish-check', payload),
    'sop.builder_sku_copy': payload =>
      payload.action === 'sku_claims_import'
        ? importClaims(SKU_COPY_PATH, payload)
        : post(SKU_COPY_PATH, payload),

    'sop.preparation_create': payload => post(PREPARATION_PATH, payload),
    'sop.preparation_intake_recognize': payload => post(`${PREPARATION_PATH}/intake_recognize`, payload),
    'sop.preparation_attach': attach,
    'sop.preparation_sku_claims_import': payload =>
      importClaims(`${PREPARATION_PATH}/${jobId(payload.id)}/sku_claims_import`, payload),
  };

  return async (type, payload) => {
    const answer = commands[type as CommandType];
    if (answer) return answer(payload);
    // All others of a product's preparation are actions of its job, by the same name.
    if (type.startsWith(PREPARATION) && Object.hasOwn(COMMANDS, type)) {
      return post(`${PREPARATION_PATH}/${jobId(payload.id)}/${type.slice(PREPARATION.length)}`, payload);
    }
    throw refuse(`不支持的命令：${type}`, 404);
  };

  function post(path: string, body: Payload): Promise<unknown> {
    return service.route('POST', path, body);
  }

  async function importClaims(path: string, payload: Payload): Promise<unknown> {
    const chosen = await chooseConfirmationRecord(desktop);
    return chosen && post(path, { ...payload, ...chosen });
  }

  /** Adds files to a product, or binds one picture to the place in its image draft that `target` names. */
  async function attach(payload: Payload): Promise<unknown> {
    const id = jobId(payload.id);
    const files = await desktop.chooseFiles(
      payload.target
        ? { title: '选择要绑定的图片', filters: [{ name: '图片', extensions: IMAGE_EXTENSIONS }] }
        : { title: '选择商品资料', multiple: true },
    );
    return files && service.attach(id, payload, files);
  }
}

function jobId(id: unknown): string {
  if (typeof id !== 'string' || !JOB_ID.test(id)) throw refuse('商品任务编号有误，请刷新后重试', 400);
  return id;
}
