import { join } from 'node:path';
import type { Invoke } from '../contract/commands/index.ts';
import { ARK } from '../contract/service-addresses.ts';
import { type ImageChannels, openChannels, SIMULATED_KEY } from '../images/channels/index.ts';
import {
  create as createSingleImages,
  type SingleImages,
} from '../images/providers/builder-image-fallback/index.ts';
import { readTemplates } from '../images/providers/builder-image-fallback/prompt.ts';
import { type BuiltinRuntime, createRuntime } from '../images/providers/builtin-image-provider/index.ts';
import {
  createOneclick,
  create as createSimulator,
  type FileExchange,
  SIMULATION_FOLDER,
} from '../images/providers/image-provider-test-request/index.ts';
import { notSent } from '../images/providers/image-provider-test-request/simulation.ts';
import {
  createProduction,
  type ProductionOptions,
} from '../images/providers/multi-link-image-provider/index.ts';
import type { ImageProduction } from '../images/providers/multi-link-image-provider/order-types.ts';
import type { ImageTransport } from '../images/providers/transport.ts';
import { traceOf } from '../platform/failure.ts';
import { nativeImage } from '../platform/images.ts';
import type { WorkbenchAnswers } from './collaborators.ts';
import type { Log } from './startup-log.ts';

/** Everything that has to do with image services. */
export interface ImageServices {
  channels: ImageChannels;
  builtin: BuiltinRuntime;
  single: SingleImages;
  /** Orders an image and pays it once, for whoever keeps account of it. */
  provider: ImageProduction;
  /** The same for main images that are made with one click. A simulation answers them in another way. */
  oneclickProvider: ImageProduction;
  /** The same for the images of rounds. It reports each step of a request, which their sidecar follows. */
  reportingProvider(onEvent: ProductionOptions['onEvent']): ImageProduction;
  /** The folder for everything that has to do with images. A simulation has another one. */
  state: string;
  /** No image is really made, and nothing is paid. */
  simulated: boolean;
}

/** The images that the seller orders from a page. */
export const imageCommands = {
  'builder.ai_image': (order, { images }) => images.single.generate(order),
} satisfies Partial<WorkbenchAnswers>;

interface Surroundings {
  root: string;
  resources: string;
  /** No image is really made, and nothing is paid. */
  simulated: boolean;
  invoke: Invoke;
  log: Log;
}

const SIMULATED_KEYS = {
  api_key: SIMULATED_KEY,
  text: { api_key: SIMULATED_KEY },
  jimeng: { access_key_id: SIMULATED_KEY, secret_access_key: SIMULATED_KEY },
};

export function openImageServices({ root, resources, simulated, invoke, log }: Surroundings): ImageServices {
  const place = { root, state: simulated ? join(root, SIMULATION_FOLDER, 'state') : join(root, 'runtime') };
  const channels = openChannels(place, { simulated });
  const builtin = createRuntime({
    ...place,
    channels,
    ...(simulated && { provisioning: async () => SIMULATED_KEYS }),
  });
  const openProvider = (request: ImageTransport, onEvent?: ProductionOptions['onEvent']) =>
    createProduction({
      ...place,
      channels,
      imageDecoder: nativeImage,
      request,
      resolveProviderCredential: builtin.credential,
      builtinQuota: () => builtin.reserve(1),
      onEvent,
    });
  const transport = imageTransport(root, simulated);
  const provider = openProvider(transport);
  const reportingProvider: ImageServices['reportingProvider'] = onEvent => openProvider(transport, onEvent);
  const oneclickProvider = simulated ? openProvider(oneclickSimulation(root)) : provider;
  const templates = () => readTemplates(resources);
  const single = createSingleImages({
    ...place,
    invoke,
    channels,
    builtin,
    provider,
    templates,
    simulated,
  });

  // Nothing waits for these two.
  installChannels().catch(error => log(`built-in channels not ready ${traceOf(error)}`));
  single.finishPaid().catch(error => log(`paid images not finished ${traceOf(error)}`));
  return {
    channels,
    builtin,
    single,
    provider,
    oneclickProvider,
    reportingProvider,
    simulated,
    state: place.state,
  };

  async function installChannels(): Promise<void> {
    const { problem } = await builtin.ensure();
    if (problem) throw problem;
    await builtin.ensureText();
    await builtin.ensureJimeng();
  }
}

/**
 * Sends all requests to image services. It is created with the first one: when the test mode isn't complete, only that
 * request fails.
 */
function imageTransport(root: string, simulated: boolean): ImageTransport {
  let transport: ImageTransport | undefined;
  return async (url, options) => {
    transport ??= (await createSimulator({ root, enabled: simulated, imageDecoder: nativeImage })) ?? fetch;
    return transport(url, options);
  };
}

/** Somebody has to answer the texts: the start script does it, and says so with the variable. */
function oneclickSimulation(root: string): ImageTransport {
  let exchange: FileExchange | undefined;
  return async (url, options) => {
    const enabled = process.env.SOP_TEXT_PROVIDER_SIMULATION === '1';
    exchange ??= await createOneclick({ root, enabled, distinct: true });
    if (!exchange) throw notSent('模拟一键主图需要用 npm start -- --image-simulation 启动');
    const isText = String(url).endsWith(ARK.chatPath);
    return isText ? exchange.request(url, options) : exchange.imageRequest(url, options);
  };
}
