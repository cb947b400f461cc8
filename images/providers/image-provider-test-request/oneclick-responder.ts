import { watch } from 'node:fs';
import { mkdir, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { asList, isRecord } from '../../../contract/payload.ts';
import { readJson, removeIfPresent, replaceFile } from '../../../platform/files.ts';
import { exchangeFolders } from './file-exchange.ts';
import { answerOneclick, type OneclickSettings, type SentMessage, textOf } from './oneclick-answers.ts';
import { SIMULATION_FOLDER } from './simulation.ts';

const LARGEST_FILE = 256 * 1024 * 1024;

/** Answers the texts of simulated one-click images, so that nobody has to write the files. Returns a function that ends it. */
export async function openResponder(root: string, settings: OneclickSettings): Promise<() => void> {
  const { requestDir, responseDir } = exchangeFolders(root);
  await mkdir(requestDir, { recursive: true });
  const watcher = watch(requestDir, (_, name) => {
    // While a file is written, it has another ending.
    if (name?.endsWith('.json')) respond(name).catch(console.error);
  });
  return () => watcher.close();

  async function respond(name: string): Promise<void> {
    const request = await readJson(join(requestDir, name), { limit: LARGEST_FILE });
    if (!isRecord(request) || !Array.isArray(request.messages)) return;
    const { request_id, body_sha256, messages } = request;
    const read = (question: SentMessage) => textsOnImage(root, textOf(question));
    const payload = await answerOneclick({ messages, settings, read });
    if (!payload) return;
    await replaceFile(join(responseDir, name), JSON.stringify({ request_id, body_sha256, payload }));
    // With its photos, it has many megabytes.
    await removeIfPresent(join(requestDir, name));
  }
}

/** Simulated images have no texts of their own. So what should stand on one is read as if it stood there. */
async function textsOnImage(root: string, question: string): Promise<string[]> {
  const folder = join(root, SIMULATION_FOLDER, 'state/image-oneclick/sets');
  const names = (await readdir(folder)).filter(name => name.endsWith('.json'));
  const files = await Promise.all(
    names.map(async name => ({ name, at: (await stat(join(folder, name))).mtimeMs })),
  );
  for (const { name } of files.toSorted((a, b) => b.at - a.at)) {
    const set = await readJson(join(folder, name), { limit: LARGEST_FILE });
    const slots = asList(isRecord(set) && set.slots).filter(slot => isRecord(slot));
    const slot = slots.find(({ id, state }) => state === 'checking' && question.endsWith(String(id)));
    if (!slot) continue;
    const labels = asList(slot.labels).map(label => (isRecord(label) ? label.text : ''));
    return [slot.title, slot.subtitle, ...labels].map(String);
  }
  return [];
}
