import type { Host, ListingJobService, Workbench } from './collaborators.ts';

/**
 * The name of the member comes first, then what it received.
 */
export type Call = unknown[];

/** A host for tests. It lists all calls, and answers most of them with their names. */
export function standInHost(changes: Partial<Host> = {}) {
  const calls: Call[] = [];
  // Makes a member that notes its call and answers with its name: `noted('list')` called with 5
  // adds `['list', 5]` and resolves to `list answered`. The cast to `never` lets it stand for a
  // member of any result type.
  const noted =
    (name: string) =>
    async (...received: unknown[]): Promise<never> => {
      calls.push([name, ...received]);
      return `${name} answered` as never;
    };
  const jobs: Partial<ListingJobService> = {
    list: noted('list'),
    rows: noted('rows'),
    act: noted('act'),
    createProduct: noted('create'),
    attach: noted('attach'),
    open: noted('open'),
    check: noted('check'),
    execute: noted('execute'),
    publishDraft: noted('publish'),
    // These two put their arguments into the answer instead of the list, so a test sees them in
    // the result and finds no entry in `calls`.
    freezeSource: async job => `frozen ${job}` as never,
    previewSkuCopy: async (job, rules) => `preview ${job} ${rules}` as never,
    prepareValidationSource: noted('prepare source'),
    validationSourceStatus: noted('source status'),
  };
  const host: Omit<Host, 'invoke' | 'screens'> = {
    root: '/nowhere',
    resources: '/nowhere/resources',
    appInfo: { name: 'Vendara', version: '1.2.3', image_simulation: false },
    async invokeSidecar(type, payload) {
      calls.push(['sidecar', type, payload]);
      // Code that reads a job or its binding needs an object with these fields, so two actions get
      // one. All other requests get a plain string.
      if (payload.operation === 'get' && payload.action === 'v2_sku_shared')
        return { job: { revision: 1, preparation_revision: 1, form: {}, preparation: {} } };
      if (payload.action !== 'v2_binding_identity') return 'sidecar answered';
      // Only the plan with the id `content` counts as content only.
      return { content_only: payload.plan_id === 'content', source_job_id: 'source' };
    },
    // `push` returns the new length, which is at least 1 here, so this always reports true.
    postEvent: message => calls.push(['event', message]) > 0,
    startupLog: line => calls.push(['log', line]),
    async display(command) {
      calls.push(['display', command]);
      return { percent: 100, zoomFactor: 1 };
    },
    async theme(theme) {
      calls.push(['theme', theme]);
      return { theme };
    },
    openHelp: noted('help'),
    desktop: {
      async chooseFiles({ multiple = false }) {
        calls.push(['files', multiple]);
        return ['/a.png'];
      },
      async chooseFolder() {
        calls.push(['folder']);
        return '/folder';
      },
      // Null is the answer of a cancelled dialog. A test that needs a saved file has to replace
      // `desktop`.
      async chooseSaveTarget() {
        calls.push(['save target']);
        return null;
      },
    },
    updates: { invoke: noted('updates'), installing: () => false },
    workbench: async () => ({ jobs }) as Workbench,
    productReader: {
      read: async goodsName => ({ goodsID: '1', goodsName }),
      logout: noted('logout'),
      underWay: () => 0,
      close: async () => {},
    },
    sourcing: { load: noted('load offers'), underWay: () => 0, close: async () => {} },
    ...changes,
  };
  // `changes` is spread over the top level only: a test that passes `desktop` must bring every
  // desktop method it needs. The `calls` array is the live one, so it also shows calls made after
  // this return.
  return { host, calls };
}
