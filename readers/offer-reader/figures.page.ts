/**
 * The text of an element, so that its numbers can be read. Pages put no space between a price and the number in the next
 * element, but may write the decimals of a price in an element of their own.
 */
export default function figuresIn(element: Element): string {
  const texts: string[] = [];
  const nodes = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  while (nodes.nextNode()) texts.push(nodes.currentNode.textContent ?? '');
  return texts
    .join(' ')
    .replace(/\s+/g, ' ')
    .replace(/(?<=\d) (?=[.,]\d)|(?<=\d\.) (?=\d)/g, '')
    .replace(/(?<=\d),(?=\d{3}(?!\d))/g, '')
    .trim();
}
