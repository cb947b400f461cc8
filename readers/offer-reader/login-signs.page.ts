import type { PageSigns } from './login-signs.ts';

interface Surroundings {
  /** Hosts where buyers log in. */
  logins: string[];
}

export default function pageSigns({ logins }: Surroundings): PageSigns {
  /** Each stands in the shadow of the one before. */
  const USER_MENU = ['buyer-workbench', 'workbench-top-menu', 'workbench-top-menu-user-info'];
  const BUYER = '[data-spm="duserinfo"],.userinfo,.login-user,.member-name';
  const CHALLENGE = '#nc_1_wrapper,.baxia-dialog,.captcha-container';
  const CHALLENGE_PATH = /\/_____tmd_____\/(?:punish|page\/captcha)/;

  const count = (selector: string) => document.querySelectorAll(selector).length;
  const textOf = (element: Element | null | undefined) => (element?.textContent ?? '').trim();

  function visible(selector: string): Element[] {
    return [...document.querySelectorAll(selector)].filter(element => {
      const { width, height } = element.getBoundingClientRect();
      return width > 0 && height > 0 && getComputedStyle(element).display !== 'none';
    });
  }

  function isGreetedInMenu(): boolean {
    let shadow: ParentNode | null | undefined = document;
    for (const name of USER_MENU) shadow = shadow?.querySelector(name)?.shadowRoot;
    return Boolean(shadow?.querySelector('.userInfo.logged') && textOf(shadow.querySelector('.userNick')));
  }

  return {
    ready: document.readyState,
    login: logins.includes(location.hostname) || visible('input[type="password" i],.login-form').length > 0,
    challenge: visible(CHALLENGE).length > 0 || CHALLENGE_PATH.test(location.pathname),
    positive:
      isGreetedInMenu() ||
      visible(BUYER).some(element => textOf(element) !== '' && !/登录|注册/.test(textOf(element))),
    titleLength: document.title.length,
    hasSku: count('#skuSelection') > 0,
    skuRows: count('#skuSelection .expand-view-item'),
    attributeRows: count('#productAttributes .cpv-attr-item'),
    galleryRows: count('#gallery .od-picture-gallery-list li'),
  };
}
