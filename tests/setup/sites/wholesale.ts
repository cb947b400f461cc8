/*
 * Answers requests to the wholesale market: start page, login, check for persons, search results
 * and offers. Two cookies carry the state between requests, one for the login and one for the
 * passed check. A request that lacks the cookie it needs is led to the matching form with its own
 * address in the query; submitting the form sets the cookie and leads back. Small scripts in the
 * pages bring in some parts late, after a delay or on scrolling.
 */
import type { Site, SiteReply } from './index.ts';
import { escaped, leadTo, page } from './page.ts';
import { offerPicture, type SampleDimension, type SampleOffer } from './wholesale-offers.ts';
import { FOUND_OFFERS } from './wholesale-results.ts';

const START = 'https://www.1688.com/';
const SEARCH = 'https://s.1688.com/selloffer/offer_search.html';
const LOGIN = 'https://login.1688.com/member/signin.html';
const CHECK = 'https://detail.1688.com/offer/_____tmd_____/punish';
const BUYER = 'sample_buyer';
const PERSON = 'sample_person';

/** The wholesale market. Everybody sees its start page. Offers are for buyers who have logged in. */
export const wholesale: Site = (url, { cookies }) => {
  const { hostname, pathname, searchParams } = url;
  // The leading dot keeps out hosts that merely end in the same letters, and also the bare domain.
  if (!hostname.endsWith('.1688.com')) return undefined;
  const from = searchParams.get('from') ?? START;
  // Doubles as the login flag: empty means not logged in.
  const name = cookies.has(BUYER) ? '小店进货' : '';
  // Login and check have to come before the test of the name, or a visitor without the cookie
  // would be led to the login again and again. An empty account name is enough, because the form
  // sends the field anyway.
  if (url.href.startsWith(LOGIN)) return searchParams.has('name') ? leadBack(from, BUYER) : loginPage(from);
  if (url.href.startsWith(CHECK))
    return searchParams.has('person') ? leadBack(from, PERSON) : checkPage(from);
  if (url.href === START) return shopPage('批发市场', name, `<p><a href="${SEARCH_LINK}">全部货源</a></p>`);
  if (!name) return leadTo(`${LOGIN}?from=${encodeURIComponent(url.href)}`);
  if (url.href.startsWith(SEARCH)) return shopPage('搜索结果', name, resultList());
  // Compares the path only, so a rank or spm in the query makes no difference.
  const offer = FOUND_OFFERS.find(({ id }) => pathname === `/offer/${id}.html`);
  if (!offer) return undefined;
  // Comes after the login, so the first visit to a guarded offer can take two detours.
  if (offer.isGuarded && !cookies.has(PERSON)) return leadTo(`${CHECK}?from=${encodeURIComponent(url.href)}`);
  return shopPage(offer.title, name, offerPage(offer));
};

/** Results of a search, all offers there are. */
export const SEARCH_LINK = `${SEARCH}?keywords=${encodeURIComponent('家居')}`;

/** The link to an offer, as a browser shows it. */
export function offerLink(id: string): string {
  return `https://detail.1688.com/offer/${id}.html?spm=a2615.7691456.co_0_0.1`;
}

/** Sets a cookie on all hosts of the market. */
function leadBack(address: string, cookie: string): SiteReply {
  // Without Domain the cookie would stay with the host that set it, and the search and offer hosts
  // would not receive it.
  return leadTo(address, `${cookie}=yes; Domain=1688.com`);
}

function loginPage(from: string): string {
  // The form has no action, so it returns to its own address with its fields as the new query. The
  // old query is lost, hence the hidden field. The password has no name and isn't sent.
  return page(
    '登录',
    `<form class="login-form"><h1>账号登录</h1><input type="hidden" name="from" value="${escaped(from)}">
      <input name="name" placeholder="账号"><input type="password" placeholder="密码">
      <button id="login">登录</button></form>`,
  );
}

function checkPage(from: string): string {
  // The pressed button is sent with its name and value, which gives the person parameter that ends
  // the check.
  return page(
    '验证',
    `<form class="captcha-container"><input type="hidden" name="from" value="${escaped(from)}">
      <p>请确认你不是机器人</p><button id="person" name="person" value="yes">我不是机器人</button></form>`,
  );
}

function shopPage(title: string, name: string, body: string): string {
  const user = name
    ? `<span class="userInfo logged"><b class="userNick">${name}</b></span>`
    : `<a class="userInfo" href="${LOGIN}?from=${START}">请登录</a>`;
  // Wraps from the inside out: buyer-workbench ends up outermost and the user lies three shadow
  // roots deep, where querySelector on the document doesn't reach.
  const menu = ['workbench-top-menu-user-info', 'workbench-top-menu', 'buyer-workbench'].reduce(
    (content, element) => `<${element}><template shadowrootmode="open">${content}</template></${element}>`,
    user,
  );
  // The margin of 900 pixels moves the description far down, so that a late one waits for
  // scrolling. The closing script looks for data-src once, after 300 ms; images added later would
  // keep their first src.
  return page(
    title,
    `<style>
      body { margin: 0 auto; width: 1180px; font: 14px sans-serif; color: #333 }
      .bar { position: sticky; top: 0; z-index: 999; display: flex; gap: 32px; align-items: center;
        padding: 12px 0; border-bottom: 1px solid #ddd; background: #fff }
      .bar input { width: 480px }
      .results { display: grid; grid-template-columns: repeat(5, 1fr); gap: 12px; padding: 16px 0 }
      .results > * { position: relative; border-radius: 6px; box-shadow: 0 0 0 1px #eee; padding: 0 10px 10px }
      .results img { display: block; margin: 0 -10px 10px; width: calc(100% + 20px); aspect-ratio: 1 }
      .results a { color: #333; text-decoration: none }
      .results .title { display: -webkit-box; overflow: hidden; height: 40px; line-height: 20px; -webkit-box-orient: vertical; -webkit-line-clamp: 2 }
      .price-item { margin: 6px 0; font: 700 18px sans-serif }
      .fact { display: inline-block; margin-right: 6px; color: #888; font-size: 12px }
      #gallery li { display: inline-block; width: 120px; height: 120px; background-size: cover }
      #gallery img { width: 100% }
      #description { min-height: 300px; margin-top: 900px }
      #description img { display: block; width: 800px; height: 800px }
      .active { color: #ff4000 }
    </style>
    <div class="bar">${menu}
      <form action="${SEARCH}"><input name="keywords" value="家居"><button id="search">搜索</button></form></div>
    ${body}
    <script>setTimeout(() => {
      for (const image of document.querySelectorAll('[data-src]')) image.src = image.dataset.src;
    }, 300)</script>`,
  );
}

/** The first results. More of them come when one scrolls to their end. */
function resultList(): string {
  const cards = FOUND_OFFERS.map(resultCard);
  // Runs after the cards are made, so the adverts take positions 5 and 6 without shifting the rank
  // in any offer's link.
  cards.splice(5, 0, advert('收纳箱源头工厂 一件起批'), advert('家居百货 开学季满减'));
  const others = [
    '<a href="https://detail.1688.com:8443/offer/1.html">另一个端口</a>',
    '<a href="https://elsewhere.example/offer/2.html">另一个网站</a>',
  ];
  // The script reaches both elements through the globals named after their ids. Appending moves
  // cards out of the template, so each slice starts with the next ones until none are left. The
  // observer reports changes only, so a batch has to push the end out of view before another can
  // follow.
  return `<div class="results">${cards.slice(0, RESULTS_AT_ONCE).join('')}</div><p id="end">正在加载…</p>
    <template id="more">${cards.slice(RESULTS_AT_ONCE).join('')}</template>${others.join('')}
    <script>new IntersectionObserver(([{ isIntersecting }]) => {
      if (!isIntersecting) return;
      setTimeout(() => {
        const next = [...more.content.children].slice(0, ${RESULTS_AT_ONCE});
        document.querySelector('.results').append(...next);
        if (!more.content.children.length) end.remove();
      }, 300);
    }).observe(end)</script>`;
}

/**
 * Three full rows of the grid with its five columns.
 */
const RESULTS_AT_ONCE = 15;

/** Links to offers open windows of their own, and many begin with http. */
function resultCard(
  { id, title, pictures, card: { kind, price, facts } }: SampleOffer,
  index: number,
): string {
  const link = `${index % 2 ? 'https' : 'http'}://detail.1688.com/offer/${id}.html?rank=${index}`;
  const image = `<img src="${pictures[0]}" alt="">`;
  const texts = facts.map(fact => `<div class="fact">${fact}</div>`).join('');
  // This one is nothing but its link.
  if (!kind)
    return `<a href="${link}" target="_blank">${image}<div>${title}</div><div>${price}</div>${texts}</a>`;
  // The title link is https in each card, while the image link keeps http at even positions, so
  // the two can differ.
  return `<div class="${kind}"><a href="${link}" target="_blank">${image}</a>
    <a class="title" href="${link.replace('http:', 'https:')}" target="_blank">${title}</a>
    <div class="price-item">${price}</div>${texts}</div>`;
}

/** Its link leads to whoever counts the clicks. */
function advert(text: string): string {
  // Shares its class with real offers; its link and the text 广告 tell it apart.
  return `<div class="offer-card"><a href="https://dj.1688.com/ci_bb?a=1" target="_blank">
    <img src="${offerPicture('main', text)}" alt=""><span class="title">${text}</span></a><div class="fact">广告</div></div>`;
}

function offerPage(offer: SampleOffer): string {
  const { title, supplier, category, prices, dropship, shipping, dimensions, state } = offer;
  const tiers = prices.map(
    ({ label, price, note = '' }) =>
      `<div class="price-component"><p>${label}</p><span class="price-info">¥${price}</span>${note}</div>`,
  );
  const services = shipping.map(text => `<span>${text}</span>`).join('');
  const isLate = offer.description === 'late';
  // Late services go into a script between single quotes, so their texts must not contain any. The
  // state becomes a property of the element object, under
  // return.return.memoizedProps.dataManager.params, and can't be found among its attributes.
  return `<div class="winport-title"><h1>${supplier}</h1></div>
    <div class="offer-breadcrumb">${escaped(category)}</div>
    <div id="gallery"><div class="module-od-gallery"><ul class="od-picture-gallery-list">${gallery(offer)}</ul></div></div>
    <div id="productTitle"><div class="title-content"><h1>${title}</h1></div></div>
    <div id="mainPrice">${tiers.join('')}</div>
    <div id="shippingServices">${isLate ? '' : services}</div>
    <div id="consign">${dropship ? `<div class="od-consign-info"><p>1件 <b class="item-price">¥${dropship}</b> 一件代发</p></div>` : ''}</div>
    <div id="skuSelection">${dimensions.map(dimension).join('')}<button onclick="alert()">加入进货单</button></div>
    <div id="productAttributes">${attributes(offer)}</div>
    ${description(offer)}
    ${isLate ? `<script>setTimeout(() => { shippingServices.innerHTML = '${services}' }, 2500)</script>` : ''}
    ${state ? `<script>skuSelection.__reactFiber$a1 = { return: { return: { memoizedProps: { dataManager: { params: ${JSON.stringify(state)} } } } } }</script>` : ''}`;
}

function gallery({ pictures, hasBackgrounds }: SampleOffer): string {
  // An image starts with an empty data address and gets its real one from the script of shopPage.
  // Backgrounds have theirs from the start.
  return pictures
    .map(picture =>
      hasBackgrounds
        ? `<li style="background-image: url(${picture})"></li>`
        : `<li><img src="data:," data-src="${picture}" alt=""></li>`,
    )
    .join('');
}

function dimension(dimension: SampleDimension): string {
  const heading = `<h3>${dimension.name}</h3>`;
  if ('choices' in dimension) {
    const choices = dimension.choices.map(
      (choice, index) => `<button class="${index ? '' : 'active'}">${choice}</button>`,
    );
    return `<div class="feature-item">${heading}<div class="transverse-filter">${choices.join('')}</div></div>`;
  }
  // Price and stock share one class, so the order of the two spans matters: the price comes first.
  const rows = dimension.rows.map(
    ({ value, price }) => `<div class="expand-view-item">
      <img src="${offerPicture('sku', value)}" width="40" alt=""><span class="item-label">${value}</span>
      <span class="item-price-stock">¥${price}</span><span class="item-price-stock">库存5000</span></div>`,
  );
  return `<div class="feature-item">${heading}${rows.join('')}</div>`;
}

function attributes({ attributes, hasTable }: SampleOffer): string {
  const pairs = Object.entries(attributes);
  if (hasTable)
    return `<table><tr>${pairs.map(([name, value]) => `<th>${name}</th><td>${value}</td>`).join('')}</tr></table>`;
  return pairs
    .map(
      ([name, value]) =>
        `<div class="cpv-attr-item"><span class="name">${name}</span> <span class="value">${value}</span></div>`,
    )
    .join('');
}

function description({ title, description }: SampleOffer): string {
  // The six characters can include a space: the cup brush gives 长柄杯刷 硅.
  const images = [1, 2]
    .map(
      number =>
        `<img src="${offerPicture('detail', `${title.slice(0, 6)}详情${number}`)}?a=1&amp;b=2" alt="">`,
    )
    .join('');
  if (description === 'shown') return `<div id="description">${images}</div>`;
  // Escaped this way, the markup can't contain a tag that ends the script early. JavaScript turns
  // the escapes back when it reads the string.
  const content = JSON.stringify(images).replaceAll('<', '\\u003c');
  if (description === 'data')
    return `<div id="description"></div><script>var offer_details = { content: ${content} }</script>`;
  // An observer also reports once when it starts, in view or not, so reports without an
  // intersection are skipped. It disconnects at the first sight, and the pictures follow 400 ms
  // later.
  return `<div id="description"></div><script>
    new IntersectionObserver(([{ isIntersecting }], observer) => {
      if (!isIntersecting) return;
      observer.disconnect();
      setTimeout(() => { description.innerHTML = ${content} }, 400);
    }).observe(description);
  </script>`;
}
