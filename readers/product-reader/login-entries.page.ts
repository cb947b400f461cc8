/** Whether the seller has typed something into the login form. */
export default function hasLoginEntries(): boolean {
  const typed = ['text', 'tel', 'number', 'password'];
  return [...document.querySelectorAll('input')].some(({ type, value }) => typed.includes(type) && value);
}
