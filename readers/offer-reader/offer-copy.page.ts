interface Surroundings {
  /** The host of all pictures of products. */
  pictures: string;
}

/** The parts of a page that belong to its offer, as HTML without scripts, forms, links and styles. */
export default function offerCopy({ pictures }: Surroundings): string {
  const SECTIONS = [
    '#productTitle',
    '#mainPrice',
    '#shippingServices',
    '#skuSelection',
    '#consign',
    '#gallery',
    '#productAttributes',
    '#description',
  ];
  const LEFT_OUT = 'script,style,form,input,header,nav,footer,iframe,svg';
  const KEPT = ['id', 'class', 'alt', 'data-module', 'data-offerid'];

  function pictureOf(element: Element): string | undefined {
    const address = element.matches('img') ? element.getAttribute('src') : null;
    const url = address === null ? null : URL.parse(address, location.href);
    return url?.protocol === 'https:' && url.host === pictures ? url.href : undefined;
  }

  function copy(section: Element): string {
    const copied = section.cloneNode(true) as Element;
    for (const element of copied.querySelectorAll(LEFT_OUT)) element.remove();
    for (const button of copied.querySelectorAll('button')) {
      const label = document.createElement('span');
      label.className = button.className;
      label.textContent = button.textContent;
      button.replaceWith(label);
    }
    for (const element of [copied, ...copied.querySelectorAll('*')]) {
      const picture = pictureOf(element);
      for (const name of element.getAttributeNames()) if (!KEPT.includes(name)) element.removeAttribute(name);
      if (picture !== undefined) element.setAttribute('src', picture);
    }
    return copied.outerHTML;
  }

  const found = SECTIONS.map(selector => document.querySelector(selector)).filter(
    element => element !== null,
  );
  const head = [
    '<!DOCTYPE html>',
    '<meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="default-src 'none'">`,
  ];
  return head.join('') + found.map(copy).join('\n');
}
