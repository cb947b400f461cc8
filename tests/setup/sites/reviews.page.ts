/*
 * Draws the reviews of a product page in the browser, from settings handed over as one argument.
 * Either two reviews and a link appear, or the tags with the reviews behind the chosen one. In the
 * second case showAll must write the markup before it adds listeners, and then selects the first
 * tag to fill the cards.
 */
import type { Review, ReviewSettings } from './review-pages.ts';

/** Shows the reviews of a product. Only real clicks count. */
export default function playReviews({ area, reviews, tags }: ReviewSettings): void {
  const FOLDED = ['folded', 'arrow'];
  const section = document.querySelector('#reviews') as HTMLElement;
  /** A letter of an icon font. */
  const icon = '<i>\uE61C</i>';

  function onClick(selector: string, act: (element: HTMLElement) => void): void {
    for (const element of section.querySelectorAll<HTMLElement>(selector))
      element.addEventListener('click', event => event.isTrusted && act(element));
  }

  const card = ({ id, text, sku, date }: Review) =>
    `<article data-review-id="${id}"><p data-review-content>${icon}${text}</p>
      <small><span data-sku>${sku}</span> <time datetime="${date}">${date}</time></small></article>`;

  function select(chosen: HTMLElement): void {
    for (const tag of section.querySelectorAll('li')) tag.classList.toggle('dcvwfXli', tag === chosen);
    const label = chosen.dataset.label ?? '';
    // 全部 and 最新 stand in no review's own tags, so they let all reviews through.
    const behind = reviews.filter(({ tags }) => ['全部', '最新'].includes(label) || tags.includes(label));
    const cards = section.querySelector('#cards') as HTMLElement;
    const show = () => {
      cards.innerHTML = behind.map(card).join('');
    };
    // Empty cards are filled at once, as on the first selection. Otherwise the old cards stay
    // until the delay is over.
    if (cards.innerHTML === '') show();
    else setTimeout(show, area === 'slow' ? 6000 : 100);
  }

  function showAll(): void {
    const list = tags.map(
      ({ label, text }) => `<li class="tmdcnU0p" data-label="${label}">${icon}<span>${text}</span></li>`,
    );
    const arrow = `<span class="mQMJpeQt">${area === 'folded' ? '展开' : '﹀'}</span>`;
    const isFolded = FOLDED.includes(area);
    section.innerHTML = `<h2>商品评价</h2>
      <div><ul class="ChuDJ_WT ${isFolded ? 'folds' : ''}">${list.join('')}</ul>${isFolded ? arrow : ''}</div>
      <div id="cards"></div>${area === 'covered' ? '<div class="cover"></div>' : ''}`;
    onClick('li', select);
    // The added class lifts the height limit that the style sets for folded tags.
    onClick('.mQMJpeQt', arrow => {
      section.querySelector('ul')?.classList.add('MQQRPV9_');
      arrow.remove();
    });
    select(section.querySelector('li') as HTMLElement);
  }

  function showFirst(): void {
    const first = reviews.slice(0, 2).map(card).join('');
    // Replaces a choice already in the link, or matches the empty end and appends one.
    const others = location.href.replace(/&reviews=.*|$/, '&reviews=arrow');
    section.innerHTML = `<h2>商品评价</h2>${first}<a href="${others}">查看全部</a>`;
  }

  if (area === 'preview') showFirst();
  else showAll();
}
