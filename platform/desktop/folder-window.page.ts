/*
 * Builds a form for one folder and settles a single promise with what the seller does. Cancel and
 * Escape give undefined. Everything else goes through open, which names the folder to show next,
 * or none when the choice is final. A view with a name asks for a file to save, and one without
 * asks for a folder.
 */
import type { FolderChoice, FolderView } from './page-messages.ts';

/** Shows one folder and returns the seller's choice. When it is another folder, the host shows that one next. */
export default function showFolder(view: FolderView): Promise<FolderChoice | undefined> {
  const { promise, resolve } = Promise.withResolvers<FolderChoice | undefined>();
  const saving = view.name !== undefined;

  const path = make('input', { value: view.folder, ariaLabel: '文件夹' });
  // At the root, the parent is the folder itself, so there is nowhere to go.
  const parent = make('button', {
    type: 'button',
    textContent: '上一级',
    disabled: view.parent === view.folder,
  });
  // Being required, an empty name keeps the form from being submitted. It is part of the form only
  // when saving.
  const name = make('input', { value: view.name ?? '', ariaLabel: '文件名', required: true });
  const cancel = make('button', { type: 'button', textContent: '取消' });
  const choose = make('button', { className: 'primary', textContent: saving ? '保存' : '选择此文件夹' });

  const place = make('header', {}, path, parent);
  const list = make('nav', {}, ...view.folders.map(entry));
  if (view.folders.length === 0) list.append(make('p', { textContent: '这里没有其他文件夹' }));
  const footer = make('footer', {}, make('p', { textContent: view.notice ?? '' }), cancel, choose);
  const form = make('form', {}, place, list, ...(saving ? [name] : []), footer);

  document.title = view.title;
  document.body.append(form);
  (saving ? name : choose).focus();

  parent.addEventListener('click', () => open(view.parent));
  cancel.addEventListener('click', () => resolve(undefined));
  form.addEventListener('submit', event => {
    event.preventDefault();
    // A changed path is opened first and not taken as the choice. With /home/a shown and /home/b
    // typed, the answer asks for /home/b.
    open(path.value === view.folder ? undefined : path.value);
  });
  window.addEventListener('keydown', event => {
    if (event.key === 'Escape') resolve(undefined);
  });
  return promise;

  function open(folder: string | undefined): void {
    // The typed name goes along, so that it isn't lost when another folder is shown.
    resolve({ open: folder, name: name.value });
  }

  function entry(folder: string): HTMLElement {
    const button = make('button', { type: 'button', textContent: folder });
    // At the root this gives //docs, which the host resolves to /docs.
    button.addEventListener('click', () => open(`${view.folder}/${folder}`));
    return button;
  }

  function make<K extends keyof HTMLElementTagNameMap>(
    tag: K,
    properties: Partial<HTMLElementTagNameMap[K]>,
    ...children: Node[]
  ): HTMLElementTagNameMap[K] {
    // Names are set as text and never parsed as HTML. Children come after the properties, because
    // setting textContent would remove them.
    const element = Object.assign(document.createElement(tag), properties);
    element.append(...children);
    return element;
  }
}
