import type { Question } from './page-messages.ts';

/** Shows the question and returns the index of the chosen button. */
export default function ask({ title, message, detail, buttons }: Question): Promise<number> {
  document.title = title;
  const { promise, resolve } = Promise.withResolvers<number>();

  const heading = document.createElement('h1');
  heading.textContent = message;
  document.body.append(heading);
  // Each paragraph scrolls separately, so that a long one never hides the next one or the buttons.
  for (const text of detail?.split('\n\n') ?? []) {
    const paragraph = document.createElement('p');
    paragraph.textContent = text;
    document.body.append(paragraph);
  }

  // After a double click on an earlier question, the second click would choose a button here.
  const buttonDelayMs = 800;
  const footer = document.createElement('footer');
  for (const [index, text] of buttons.entries()) {
    const button = document.createElement('button');
    button.textContent = text;
    button.className = index === 0 ? 'primary' : '';
    button.addEventListener('click', () => resolve(index));
    button.disabled = index > 0;
    setTimeout(() => {
      button.disabled = false;
    }, buttonDelayMs);
    footer.append(button);
  }
  document.body.append(footer);
  footer.querySelector('button')?.focus();

  window.addEventListener('keydown', event => {
    const enterOutsideButtons = event.key === 'Enter' && document.activeElement === document.body;
    if (event.key === 'Escape' || enterOutsideButtons) resolve(0);
  });
  return promise;
}
