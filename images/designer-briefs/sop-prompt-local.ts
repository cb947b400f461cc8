/*
 * Keeps drafts of products on disk, each in a folder of its own with a JSON record and copies of
 * its materials, while a pointer file names the one opened last. create gives the operations on
 * that store. withForm only builds a changed draft, so its caller has to store the result. Each
 * change raises the revision, by which withForm recognizes a form that was filled in on an older
 * state.
 */
import { randomUUID } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type {
  LocalForm,
  LocalMaterial,
  LocalPromptJob,
  LocalSku,
} from '../../contract/images/image-prompt-form.ts';
import { typedSku } from '../../contract/images/typed-sku-lines.ts';
import { LONGEST_BRIEF_NAME, LONGEST_BRIEF_TEXT } from '../../contract/limits.ts';
import { isRecord } from '../../contract/payload.ts';
import {
  type FaultyFile,
  faultSentences,
  sizeFault,
  UNREADABLE,
} from '../../contract/products/photo-fault.ts';
import { currentDigest, textDigest } from '../../platform/digest.ts';
import {
  DamagedFileError,
  insideFolder,
  keepDamagedFile,
  readJson,
  replaceFile,
} from '../../platform/files.ts';
import { refuse } from '../../platform/refusal.ts';
import { cachedThumbnail } from '../../platform/thumbnails.ts';
import { copyUnchanged } from './sop-image-prompt/copied-file.ts';
import { isPicture } from './sop-image-prompt/exported-files.ts';
import { extensionOf } from './sop-image-prompt/exported-photo-names.ts';

/** Products that stand nowhere but in their briefs. One of them is open, and the others stay on disk. */
export interface LocalDrafts {
  /** The one that was open last, or a new one. */
  load(fresh?: boolean): Promise<LocalPromptJob>;
  /**
   * Unlike load, it never begins a new draft: a record that is absent, damaged or of another shape
   * is refused.
   */
  read(id: string): Promise<LocalPromptJob>;
  /**
   * Replaces the whole record and compares no revisions. withForm does that beforehand.
   */
  store(job: LocalPromptJob): Promise<void>;
  /** Adds files that the seller has chosen: all of them, or none. */
  add(id: string, paths: string[]): Promise<LocalPromptJob>;
  /** The folder of its files. */
  folder(id: string): string;
  /** As the page gets it. */
  shown(job: LocalPromptJob): Promise<LocalPromptJob>;
}

const LARGEST_FILE_MB = 25;
const LARGEST_FILE = LARGEST_FILE_MB * 1024 * 1024;
/** With as many SKUs as its text has room for. */
const LARGEST_RECORD = 64 * 1024 * 1024;

/**
 * The form in which begin makes its ids: a UUID without its hyphens leaves 32 hexadecimal digits.
 * load checks it before the id becomes part of a path.
 */
export function isDraftId(id: unknown): id is string {
  return typeof id === 'string' && /^local-[\da-f]{32}$/.test(id);
}

export function create(root: string): LocalDrafts {
  const home = join(root, 'runtime/image-prompt-local');
  const pointer = join(home, 'current.json');
  const recordOf = (id: string) => insideFolder(home, id, 'draft.json');
  const folder = (id: string) => insideFolder(home, id, 'materials');
  const store = (job: LocalPromptJob) => replaceFile(recordOf(job.id), JSON.stringify(job));

  async function load(fresh = false): Promise<LocalPromptJob> {
    if (fresh) return begin();
    // Undefined means that there is no pointer yet, and a draft begins without a notice. A damaged
    // pointer gives null and goes on to the notice below.
    const current = await readJson(pointer, { limit: LARGEST_RECORD }).catch(unlessDamaged);
    if (current === undefined) return begin();
    const id = isRecord(current) && isDraftId(current.id) ? current.id : '';
    const job = id && (await readJson(recordOf(id), { limit: LARGEST_RECORD }).catch(unlessDamaged));
    if (isDraft(job, id)) return job;
    // Here no file is left to keep: the id is unknown, or its record is gone. The notice is added
    // after begin has stored the draft, so the new record doesn't contain it.
    if (!id || job === undefined) return { ...(await begin()), notice: '找不到上次的草稿，已新建一份' };
    const kept = await keepDamagedFile(recordOf(id));
    return { ...(await begin()), notice: `上次的草稿已损坏，无法打开，已新建一份。原文件已保留：${kept}` };
  }

  async function begin(): Promise<LocalPromptJob> {
    const job: LocalPromptJob = {
      id: `local-${randomUUID().replaceAll('-', '')}`,
      local: true,
      revision: 1,
      state: 'editing',
      sku_text: '',
      form: { title: '', skus: [] },
      assets: [],
      preparation: { name: '', revision: 1, facts: [], attachments: [] },
    };
    // The record comes before the pointer. If the work stops between them, the pointer still names
    // the earlier draft and not one without a record.
    await store(job);
    await replaceFile(pointer, JSON.stringify({ id: job.id }));
    return job;
  }

  async function read(id: string): Promise<LocalPromptJob> {
    const job = await readJson(recordOf(id), { limit: LARGEST_RECORD }).catch(unlessDamaged);
    if (!isDraft(job, id)) throw refuse('这份草稿无法读取。请离开此页再打开，软件会新建一份');
    return job;
  }

  return {
    load,
    read,
    store,
    folder,
    async add(id, paths) {
      // All files are checked before any is copied, so one message names every faulty one.
      const faulty = (await Promise.all(paths.map(faultOf))).filter(file => file !== undefined);
      if (faulty.length > 0) throw refuse(`${faultSentences(faulty).join('；')}。这次选的文件都没有添加`);
      const job = await read(id);
      const materials = folder(id);
      const added: LocalMaterial[] = [];
      // One after the other, so that a file chosen twice finds its first entry in added.
      for (const path of paths) {
        const name = basename(path);
        const sha256 = await currentDigest(path);
        // Files are the same when their contents are, whatever their names. If a.jpg and b.jpg
        // have equal bytes, one entry remains, with the name that came first.
        const known = [...job.preparation.attachments, ...added].find(other => other.sha256 === sha256);
        const file = known?.file ?? `${sha256}${extensionOf(name)}`;
        // The copy of a known file may have been lost, or a link may stand in its place.
        if (!sha256 || !(await copyUnchanged(path, join(materials, basename(file)), sha256)))
          throw refuse(`“${name}”刚刚被改动或移走了。这次选的文件都没有添加，请重新选择`);
        if (!known) added.push({ id: sha256, name, file, sha256 });
      }
      // Every file was known already. Its copy has been seen to, but the revision stays, so a form
      // that is open remains valid.
      if (added.length === 0) return job;
      const changed = withChange(job, { attachments: [...job.preparation.attachments, ...added] });
      // Stored only after every copy has succeeded. A failure in the loop leaves the record as it
      // was.
      await store(changed);
      return changed;
    },
    async shown(job) {
      const attachments = await Promise.all(
        job.preparation.attachments.map(async material => {
          const { file, sha256 } = material;
          // A file that can't be used any more keeps nobody from opening the draft.
          const path = join(home, job.id, 'materials', file);
          return {
            ...material,
            thumbnail: (isPicture(file) && (await cachedThumbnail(path, sha256))) || null,
          };
        }),
      );
      return { ...job, preparation: { ...job.preparation, attachments } };
    },
  };
}

/** The draft with what the seller has typed. Nothing is stored yet. */
export function withForm(
  job: LocalPromptJob,
  form: LocalForm | undefined,
  revision: unknown,
): LocalPromptJob {
  const { name, sku_text } = trimmedForm(form);
  // This comes before the check of the revision, so sending the same text again succeeds even with
  // an outdated one.
  if (isTyped(job, { name, sku_text })) return job;
  if (revision !== job.revision) throw refuse('这份草稿已在别处修改。请离开此页再打开，然后重新填写');
  // Blank lines go before the numbering, so the codes have no gaps: two lines with a blank one
  // between them become SKU001 and SKU002.
  const skus = sku_text
    .split('\n')
    .filter(line => line.trim() !== '')
    .map(skuOf);
  return { ...withChange(job, { name }), sku_text, form: { title: name, skus } };
}

/** Whether the draft has what the seller has typed. */
export function isTyped(job: LocalPromptJob, form: LocalForm): boolean {
  const { name, sku_text } = trimmedForm(form);
  return name === job.preparation.name && sku_text === job.sku_text;
}

/**
 * The limits apply to the text before it is trimmed. Line ends are unified so that isTyped doesn't
 * take CRLF for a change.
 */
function trimmedForm(form: unknown): LocalForm {
  const { name, sku_text } = isRecord(form) ? form : {};
  if (typeof name !== 'string' || typeof sku_text !== 'string') throw refuse('草稿内容无效，请重新填写', 400);
  if (name.length > LONGEST_BRIEF_NAME) throw refuse(`产品名称最多 ${LONGEST_BRIEF_NAME} 字`, 400);
  if (sku_text.length > LONGEST_BRIEF_TEXT)
    throw refuse(`SKU资料最多 ${LONGEST_BRIEF_TEXT / 10_000} 万字`, 400);
  return { name: name.trim(), sku_text: sku_text.replaceAll('\r\n', '\n').trim() };
}

/**
 * The id comes from the text of the line, so it survives a move to another place, while the code
 * follows the position. Fields from typedSku come last and win over both.
 */
function skuOf(line: string, index: number): LocalSku {
  return {
    id: `local-sku-${textDigest(line).slice(0, 20)}`,
    code: `SKU${String(index + 1).padStart(3, '0')}`,
    ...typedSku(line),
  };
}

/**
 * Gives a copy and leaves the job untouched. The revision of the draft and that of its preparation
 * rise together.
 */
function withChange(
  job: LocalPromptJob,
  changes: Partial<Pick<LocalPromptJob['preparation'], 'name' | 'attachments'>>,
): LocalPromptJob {
  const { revision, preparation } = job;
  return {
    ...job,
    revision: revision + 1,
    preparation: { ...preparation, ...changes, revision: preparation.revision + 1 },
  };
}

async function faultOf(path: string): Promise<FaultyFile | undefined> {
  const name = basename(path);
  // lstat doesn't follow a link, so a link fails the check for a file below.
  const entry = await lstat(path).catch(() => undefined);
  if (!entry) return { name, fault: UNREADABLE };
  if (!entry.isFile()) return { name, fault: '是文件夹或链接，请选择文件本身' };
  if (entry.size === 0) return { name, fault: sizeFault(0) };
  // Exactly 25 MB, or 26,214,400 bytes, still passes.
  if (entry.size > LARGEST_FILE) return { name, fault: `超过 ${LARGEST_FILE_MB} MB，请换一个小的文件` };
}

function isDraft(value: unknown, id: string): value is LocalPromptJob {
  // The id must match the one asked for, so a record that lies in the folder of another draft
  // isn't accepted.
  if (!isRecord(value) || value.id !== id || !isRecord(value.form) || !isRecord(value.preparation))
    return false;
  return Array.isArray(value.form.skus) && Array.isArray(value.preparation.attachments);
}

/** Null in place of what can't be read. */
function unlessDamaged(error: unknown): null {
  if (error instanceof DamagedFileError) return null;
  // Other failures go on to the caller, so load doesn't replace a draft that merely couldn't be
  // reached.
  throw error;
}
