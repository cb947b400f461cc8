/*
 * Builds the buttons and the notice line once, and afterwards changes only their state and words.
 * A press is just handed to onPress; what comes of it is seen when show is called again. The
 * number of ticked offers arrives on its own through count, so show leaves the text of the batch
 * button alone.
 */
import type { OverlayNews, ToolbarAction } from './in-page.ts';

interface Shown extends OverlayNews {
  isSearch: boolean;
  isOffer: boolean;
}

interface Toolbar {
  show(shown: Shown): void;
  /** How many offers are ticked. */
  count(ticked: number): void;
}

export default function toolbar(part: HTMLElement, onPress: (action: ToolbarAction) => void): Toolbar {
  const buttons = document.createElement('div');
  buttons.className = 'buttons';
  const notice = document.createElement('p');
  notice.className = 'notice';
  notice.role = 'status';
  part.append(buttons, notice);

  function addButton(action: ToolbarAction, text: string): HTMLButtonElement {
    const button = document.createElement('button');
    button.type = 'button';
    button.className = 'action';
    button.dataset.action = action;
    button.textContent = text;
    button.addEventListener('click', () => onPress(action));
    buttons.append(button);
    return button;
  }
  const collect = addButton('collect', '采集这款商品');
  const batch = addButton('batch', '批量采集已勾选（0）');
  addButton('stop', '停止');
  addButton('resume', '继续');
  addButton('logout', '退出1688账号');

  function setText(element: HTMLElement, text: string): void {
    // The overlay calls show at each look, also when nothing is new. Assigning textContent
    // replaces the text node even with equal words, and a reader of the status line could then
    // announce it again.
    if (element.textContent !== text) element.textContent = text;
  }

  return {
    show({ isSearch, isOffer, isCollecting, notice: news }) {
      collect.disabled = isCollecting || !isOffer;
      setText(collect, isCollecting ? '正在采集…' : '采集这款商品');
      batch.disabled = !isSearch;
      setText(notice, news?.text ?? '');
      notice.classList.toggle('urgent', news?.isUrgent ?? false);
    },
    count: ticked => setText(batch, `批量采集已勾选（${ticked}）`),
  };
}
