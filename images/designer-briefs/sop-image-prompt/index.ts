/*
 * Answers the requests of the form for image instructions: it loads and stores briefs, composes a
 * preview, and hands the result over as a folder or a Word document. A preview leaves its result
 * in memory under a token. Requests that validate, export or make a document bring that token
 * back, and go on only if composing from the present product data gives the same fingerprint.
 * Drafts and stored products are read through one function, so the later steps treat them alike.
 * Work on a product takes its turn under the product's id.
 */
import {
  type ExportedInstruction,
  type ImagePromptAction,
  type ImagePromptAnswers,
  type ImagePromptSettings,
  imagePromptModeLabels,
  type LocalPromptJob,
} from '../../../contract/images/image-prompt-form.ts';
import type { JobView } from '../../../contract/products/listing-jobs.ts';
import type { Desktop } from '../../../platform/desktop/index.ts';
import { isDigest, type KnownDigests, writtenDigest } from '../../../platform/digest.ts';
import { fileNameFrom, insideFolder } from '../../../platform/files.ts';
import { keepPreview } from '../../../platform/preview-tokens.ts';
import { refuse } from '../../../platform/refusal.ts';
import { createTurns } from '../../../platform/turns.ts';
import { create as createDocument } from '../sop-prompt-docx/index.ts';
import { isDraftId, isTyped, create as openDrafts, withForm } from '../sop-prompt-local.ts';
import { locate, type MaterialFolders, requireUnchanged, type SourceFile } from './changed-files.ts';
import { settings as validated } from './checked-brief.ts';
import { documentPlace, requireWritable, saveDocument } from './document-file.ts';
import { exportFolder, type Instruction } from './export-folder.ts';
import type { InstructedJob } from './exported-files.ts';
import { readBriefs, saveBrief } from './saved-briefs.ts';
import { TASKS_FILE } from './text-for-image-tools.ts';
import { type Composition, compose } from './whole-instruction.ts';

/** Writes down what somebody else has to draw, and hands it over with everything that belongs to it. */
export interface ImageInstructions {
  answer(request: ImagePromptAction): Promise<ImagePromptAnswers[keyof ImagePromptAnswers]>;
}

export interface InstructionSurroundings extends Pick<MaterialFolders, 'root' | 'jobFolder'> {
  /** The folder with the files that are delivered with the program. */
  resources: string;
  /** A product's job as it is now. */
  readProduct(id: string): Promise<JobView>;
  chooseFiles: Desktop['chooseFiles'];
  chooseSaveTarget: Desktop['chooseSaveTarget'];
}

type Request<Action> = ImagePromptAction & { action: Action };
type Shown = Request<'validate' | 'export' | 'docx'>;
/**
 * A key added to ImagePromptAnswers doesn't compile until there is an action for it, and each
 * action has to return the answer of its own key.
 */
type Actions = {
  [Action in keyof ImagePromptAnswers]: (request: Request<Action>) => Promise<ImagePromptAnswers[Action]>;
};

interface Preview extends Instruction {
  job_id: string;
  settings: ImagePromptSettings;
  /** Of all that was made of the product. */
  fingerprint: string;
}

/** What the seller has seen, as it still is. */
interface Checked {
  job: InstructedJob;
  preview: Preview;
  materials: SourceFile[];
}

const WITH_FILES = '指令要和素材一起交给做图的人，请点“导出资料包”或“导出文档”。';
const WITHOUT_FILES = '当前没有实物或参考图片；此指令不代表已具备全部生图资料。';

export function create(surroundings: InstructionSurroundings): ImageInstructions {
  const { root, resources, readProduct, chooseFiles, chooseSaveTarget } = surroundings;
  const drafts = openDrafts(root);
  const folders: MaterialFolders = { ...surroundings, draftFolder: drafts.folder };
  // Lives as long as the object that create returns. A token that isn't in it is refused as
  // expired, so a preview has to be made again after a restart.
  const previews = new Map<unknown, Preview>();
  const known: KnownDigests = new Map();
  // An open dialog holds up nobody: what comes before it and after it are two turns.
  const inTurn = createTurns();

  const actions: Actions = {
    local_load: ({ fresh }) => inTurn('local', async () => drafts.shown(await drafts.load(fresh === true))),

    // The draft is read before the dialog opens, so a failing read stops the request before files
    // are chosen. It is read again in the turn afterwards, since it may have changed while the
    // dialog was open.
    async local_attach({ id }) {
      if (!isDraftId(id)) throw refuse('请在商品方案的“基础资料”里给这个商品添加照片', 400);
      await drafts.read(id);
      const paths = await chooseFiles({ title: '选择实物照片、规格资料或参考图', multiple: true });
      return inTurn(id, async () => {
        if (!paths?.length) return { cancelled: true, job: await drafts.shown(await drafts.read(id)) };
        return { job: await drafts.shown(await drafts.add(id, paths)) };
      });
    },

    load: ({ id }) => inTurn(id, async () => readBriefs(folderOf(await jobOf(id)))),

    draft: request =>
      inTurn(request.id, async () => {
        const { job, store } = await typedJob(request);
        // Comes before both writes: settings that are refused here leave the stored draft and the
        // saved brief as they were.
        const settings = validated(withDraft(job, request.settings), request.mode);
        const local_job = await store();
        await saveBrief(folderOf(job), settings, request.filled_in);
        return { saved: true, ...local_job };
      }),

    preview: request =>
      inTurn(request.id, async () => {
        const { job, store } = await typedJob(request);
        const settings = validated(withDraft(job, request.settings), request.mode);
        const composition = await compose(job, settings, resources);
        const { prompt, files, attachment_fields, materials, warnings } = composition;
        // Composing and this check come before anything is stored. If either fails, there is
        // neither a changed draft nor a token.
        await requireUnchanged(locate(job, materials, folders), known);

        const local_job = await store();
        await saveBrief(folderOf(job), settings, request.filled_in);
        const preview = { job_id: job.id, mode: request.mode, settings, prompt, files };
        // The characters are counted by code points, so an emoji such as 😀 counts as 1, where the
        // string's own length would say 2.
        return {
          token: keepPreview(previews, { ...preview, fingerprint: fingerprintOf(job, composition) }),
          prompt,
          ...local_job,
          attachment_fields,
          characters: [...prompt].length,
          tasks: files.get(TASKS_FILE) ?? '',
          files: [...files.keys()],
          material_count: materials.length,
          warning: [...warnings, materials.length > 0 ? WITH_FILES : WITHOUT_FILES].join(''),
        };
      }),

    validate: request =>
      inTurn(request.id, async () => {
        const { preview } = await checked(request);
        return { prompt: preview.prompt };
      }),

    export: request =>
      inTurn(request.id, async () => {
        // The end comes from the token, so exporting one preview twice leads to the same folder,
        // while the name asks for at most 24 characters of the product's.
        const shown = await checked(request);
        // Whoever gets the folder reads its name. Windows takes only short paths.
        const name = `${nameOf(shown, 24)}_${request.token.slice(0, 8)}`;
        const folder = insideFolder(folderOf(shown.job), name);
        return exported(shown, folder, folder);
      }),

    // Checks twice. The first time gives the suggested name and refuses an outdated preview before
    // the dialog opens; the second time counts, because the product can change while the seller
    // chooses a place.
    async docx(request) {
      const name = nameOf(await inTurn(request.id, () => checked(request)), 60);
      const chosen = await chooseSaveTarget({
        title: '保存图片制作指令',
        suggestedName: `${name}.docx`,
        filters: [{ name: 'Word文档', extensions: ['docx'] }],
      });
      if (!chosen) return { cancelled: true };
      const place = documentPlace(chosen, request.token);
      const { path, folder } = place;
      return inTurn(request.id, async () => {
        const shown = await checked(request, '下载');
        // Comes before the export, so a place that is refused gets no materials. The document is
        // saved last, once the folder and its content have been made.
        await requireWritable(place);
        const answer = await exported(shown, path, folder);
        const document = await createDocument(shown.preview, shown.materials.length > 0 ? folder : '');
        await saveDocument(path, document);
        return answer;
      });
    },
  };

  // Draft ids are sorted out first and never reach readProduct. A product without a preparation or
  // a form is refused, so the callers can rely on both.
  async function jobOf(id: unknown): Promise<InstructedJob> {
    if (isDraftId(id)) return drafts.read(id);
    if (!isDigest(id)) throw refuse('商品编号有误，请重新选择商品', 400);
    const { preparation, form, ...job } = await readProduct(id);
    if (!preparation || !form) throw refuse('这不是商品方案，不能制作图片指令');
    return { ...job, form, preparation };
  }

  /** The product with what the seller has typed for a draft. It is stored only once the rest has succeeded. */
  async function typedJob({ id, local, local_revision }: Request<'draft' | 'preview'>) {
    const job = await jobOf(id);
    // A product that isn't a draft has nothing typed to store. The empty object adds no fields
    // when it is spread into the answer.
    if (!job.local) return { job, store: async () => ({}) };
    const typed = withForm(job, local, local_revision);
    const store = async (): Promise<{ local_job: LocalPromptJob }> => {
      // Compares the objects themselves: when withForm hands back the very job it was given,
      // nothing is written.
      if (typed !== job) await drafts.store(typed);
      return { local_job: await drafts.shown(typed) };
    };
    return { job: typed, store };
  }

  /** Fails when the seller would get something else than they have seen. */
  async function checked(request: Shown, step = '保存'): Promise<Checked> {
    const { id, token, mode, settings, local } = request;
    const preview = previews.get(token);
    // The id has to match as well, so a token made for one product can't export another.
    if (!preview || preview.job_id !== id) throw refuse('这份指令已经过期，请重新生成');
    const job = await jobOf(id);
    if (job.local && local && !isTyped(job, local)) throw refuse('独立资料已改变，请重新预览');
    // The settings pass through the same two steps as in the preview before their digests are
    // compared. Without them, a draft's own name or a value that validation changes would look
    // like a new setting.
    const isSame =
      mode === preview.mode &&
      writtenDigest(validated(withDraft(job, settings), mode)) === writtenDigest(preview.settings);
    if (!isSame) throw refuse('制作设置已改变，请重新预览后保存');
    const composition = await compose(job, preview.settings, resources);
    // Composes anew instead of trusting the stored result, as the product may have changed since,
    // even if the settings are the same.
    if (fingerprintOf(job, composition) !== preview.fingerprint)
      throw refuse(`商品资料已改变，请重新预览后${step}`);
    const materials = locate(job, composition.materials, folders);
    await requireUnchanged(materials, known);
    return { job, preview, materials };
  }

  // For a folder, path and folder are the same; for a document, path is the document and folder
  // holds its materials.
  async function exported(
    { job, preview, materials }: Checked,
    path: string,
    folder: string,
  ): Promise<ExportedInstruction> {
    const files = await exportFolder(folder, job, preview, materials);
    const { prompt } = preview;
    return { path, materials_path: folder, prompt, characters: [...prompt].length, files };
  }

  function folderOf({ id }: InstructedJob): string {
    return insideFolder(root, 'runtime/image-prompt', id);
  }

  return {
    async answer(request) {
      // Looks only at the object's own keys. A request for "toString" would otherwise find the
      // method that every object inherits.
      if (!Object.hasOwn(actions, request.action)) throw refuse('不支持的操作', 400);
      // The compiler can't link the action's name to the type of its request, hence the cast.
      const answer = actions[request.action] as ImageInstructions['answer'];
      return answer(request);
    },
  };
}

/** For files that are handed over, with so many characters of the product's name. */
function nameOf({ job, preview }: Checked, most: number): string {
  // Falls back from the name in the settings to that of the product, and then to a general word,
  // so the file name never starts with the hyphen.
  const product = fileNameFrom(preview.settings.name || job.preparation.name || '', most) || '商品';
  return `${product}-${imagePromptModeLabels[preview.mode]}`;
}

/** A draft says itself which product it is, and which SKUs it has. */
function withDraft(job: InstructedJob, settings: ImagePromptSettings): ImagePromptSettings {
  // What the form sends for these three fields is overwritten, so it can neither reach the
  // instruction nor make a preview look outdated.
  return job.local ? { ...settings, name: job.preparation.name, specifications: '', contents: '' } : settings;
}

/**
 * Covers the product's revision, the generated files with their contents, and the path and digest
 * of each material. A change in one of them makes the preview outdated.
 */
function fingerprintOf({ preparation }: InstructedJob, { files, materials }: Composition): string {
  const listed = materials.map(({ file, sha256 }) => [file, sha256]);
  return writtenDigest([preparation.revision, [...files], listed]);
}
