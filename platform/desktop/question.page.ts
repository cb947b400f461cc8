import type { Question } from './page-messages.ts';

/** Shows the question and answers with the index of the chosen button. */
export default function ask({ title, message, detail, buttons }: Question): Promise<number> {
  document.title = title;
  const { promise, resolve } = Promise.withResolvers<number>();

  const heading = document.createElement('h1');
  heading.textContent = message;
  document.body.append(heading);
  // Each paragraph scrolls by itself, so that a long one never hides what follows.
  for (const text of detail?.split('\n\n') ?? []) {
    const paragraph = document.createElement('p');
    paragraph.textContent = text;
    document.body.append(paragraph);
  }

  // The second click on an earlier question would fall on this one.
  const timeToSee = 800;
  const footer = document.createElement('footer');
  for (const [index, text] of buttons.entries()) {
    const button = document.createElement('button');
    button.textContent = text;
    button.className = index === 0 ? 'primary' : '';
    button.addEventListener('click', () => resolve(index));
    button.disabled = index > 0;
    setTimeout(() => {
      button.disabled = false;
    }, timeToSee);
    footer.append(button);
  }
  document.body.append(footer);
  footer.querySelector('button')?.focus();

  window.addEventListener('keydown', event => {
    const onNoButton = event.key === 'Enter' && document.activeElement === document.body;
    if (event.key === 'Escape' || onNoButton) resolve(0);
  });
  return promise;
}
