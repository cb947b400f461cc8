import { basename } from 'node:path';
import { isSystemFile } from '../../contract/system-files.ts';
import { createTurns } from '../turns.ts';
import { evaluateIsolated, type FirstWindow } from './first-window.ts';
import * as folderWindow from './folder-window.ts';
import type { ChooseFilesOptions, Desktop } from './index.ts';
import { ask } from './question.ts';
import * as windowsDialogs from './windows-dialogs.ts';

type Dialogs = Pick<Desktop, 'chooseFiles' | 'chooseFolder' | 'chooseSaveTarget' | 'ask'>;

const pathDialogs = process.platform === 'win32' ? windowsDialogs : folderWindow;

/** Only one dialog is open at a time, and the page under it takes no clicks. The next dialog waits for its turn. */
export function dialogsOf(opened: Promise<FirstWindow>): Dialogs {
  const turns = createTurns();

  function inTurn<Options, Answer>(show: (first: FirstWindow, options: Options) => Promise<Answer>) {
    return (options: Options): Promise<Answer> =>
      turns('dialog', async () => withPageBlocked(await opened, first => show(first, options)));
  }

  return {
    chooseFiles: inTurn(chooseFiles),
    chooseFolder: inTurn(pathDialogs.chooseFolder),
    chooseSaveTarget: inTurn(pathDialogs.chooseSaveTarget),
    ask: inTurn(ask),
  };
}

/** An empty modal dialog in the page blocks all clicks on the rest of the page. */
const BLOCK_PAGE = `{
  globalThis.blocker = document.createElement('dialog');
  blocker.closedBy = 'none';
  blocker.style = 'width: 0; height: 0; padding: 0; border: 0; outline: 0';
  document.body.append(blocker);
  blocker.showModal();
}`;
const UNBLOCK_PAGE = 'blocker.close(); blocker.remove()';

async function withPageBlocked<Answer>(
  first: FirstWindow,
  show: (first: FirstWindow) => Promise<Answer>,
): Promise<Answer> {
  await evaluateIsolated(first, BLOCK_PAGE);
  try {
    return await show(first);
  } finally {
    // It fails when the page was reloaded meanwhile. Then there is nothing to remove.
    await evaluateIsolated(first, UNBLOCK_PAGE).catch(() => {});
  }
}

/** The browser's own dialog, opened by a file input that the page can't see. It can't show a title. */
async function chooseFiles(
  first: FirstWindow,
  { filters = [], multiple = false }: ChooseFilesOptions,
): Promise<string[] | null> {
  const accept = filters.flatMap(filter => filter.extensions.map(extension => `.${extension}`)).join();
  // The global variable keeps the input in memory while the dialog is open.
  const { objectId } = await evaluateIsolated(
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
  const paths = found.map(({ path }) => path);
  // Who chooses all files of a folder doesn't mean these.
  const own = paths.filter(path => !isSystemFile(basename(path)));
  return own.length > 0 ? own : paths;
}
