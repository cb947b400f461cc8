import { evaluateBeside, type FirstWindow } from './first-window.ts';
import * as folderWindow from './folder-window.ts';
import type { ChooseFilesOptions, Desktop } from './index.ts';
import { ask } from './question.ts';
import * as windowsDialogs from './windows-dialogs.ts';

type Dialogs = Pick<Desktop, 'chooseFiles' | 'chooseFolder' | 'chooseSaveTarget' | 'ask'>;

const places = process.platform === 'win32' ? windowsDialogs : folderWindow;

/** One dialog at a time sits on the window, which takes no clicks meanwhile; the next waits for its turn. */
export function dialogsOf(opened: Promise<FirstWindow>): Dialogs {
  let last: Promise<unknown> = Promise.resolve();

  function inTurn<Options, Answer>(show: (first: FirstWindow, options: Options) => Promise<Answer>) {
    return (options: Options): Promise<Answer> => {
      const answer = last.then(async () => whileWaiting(await opened, first => show(first, options)));
      last = answer.catch(() => {});
      return answer;
    };
  }

  return {
    chooseFiles: inTurn(chooseFiles),
    chooseFolder: inTurn(places.chooseFolder),
    chooseSaveTarget: inTurn(places.chooseSaveTarget),
    ask: inTurn(ask),
  };
}

/** An empty modal dialog of the page's own document keeps every click from what lies under it. */
const COVER = `{
  globalThis.cover = document.createElement('dialog');
  cover.closedBy = 'none';
  cover.style = 'width: 0; height: 0; padding: 0; border: 0; outline: 0';
  document.body.append(cover);
  cover.showModal();
}`;
const UNCOVER = 'cover.close(); cover.remove()';

async function whileWaiting<Answer>(
  first: FirstWindow,
  show: (first: FirstWindow) => Promise<Answer>,
): Promise<Answer> {
  await evaluateBeside(first, COVER);
  try {
    return await show(first);
  } finally {
    // A page that was loaded meanwhile has none.
    await evaluateBeside(first, UNCOVER).catch(() => {});
  }
}

/** The browser's own dialog, opened by a file input that the page can't see. It has no place for a title. */
async function chooseFiles(
  first: FirstWindow,
  { filters = [], multiple = false }: ChooseFilesOptions,
): Promise<string[] | null> {
  const accept = filters.flatMap(filter => filter.extensions.map(extension => `.${extension}`)).join();
  // The name keeps the input alive for as long as the dialog is open.
  const { objectId } = await evaluateBeside(
    first,
    `new Promise(resolve => {
      globalThis.chooser = Object.assign(document.createElement('input'), {
        type: 'file',
        accept: '${accept}',
        multiple: ${multiple},
        onchange: () => resolve(chooser.files),
        oncancel: () => resolve(null),
      });
      chooser.click();
    })`,
  );
  if (!objectId) return null;

  const { session } = first;
  const { result } = await session.send('Runtime.getProperties', { objectId, ownProperties: true });
  const files = result.flatMap(({ name, value }) => (/^\d+$/.test(name) && value?.objectId) || []);
  const found = await Promise.all(files.map(file => session.send('DOM.getFileInfo', { objectId: file })));
  return found.map(({ path }) => path);
}
