import { planImages } from './example-plan.ts';

/** What a text model does for a set of one-click images. Correcting a plan counts as planning. */
export type OneclickText = 'plans' | 'texts' | 'checks' | 'readings';

/** The settings of one-click images, as far as answers depend on them. */
export interface OneclickSettings {
  plan_prompt: string;
  copy_edit_prompt: string;
  qa_prompt: string;
  ocr_prompt: string;
  roles: string[];
}

/** A message as a text model gets it. */
export interface SentMessage {
  role: string;
  content: string | ({ type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } })[];
}

interface Question {
  messages: SentMessage[];
  settings: OneclickSettings;
  /** Tells what stands on an image that the model is asked to read. */
  read(question: SentMessage): Promise<string[]>;
}

const TOKENS = { character: 0.7, picture: 1300 };

/** Which work it is, by the prompt with which the instructions begin. */
export function oneclickText(
  [instructions]: SentMessage[],
  settings: OneclickSettings,
): OneclickText | undefined {
  const prompts = {
    plans: settings.plan_prompt,
    texts: settings.copy_edit_prompt,
    checks: settings.qa_prompt,
    readings: settings.ocr_prompt,
  };
  const kinds = Object.keys(prompts) as OneclickText[];
  return kinds.find(kind => instructions && textOf(instructions).startsWith(prompts[kind]));
}

/**
 * Answers in place of the text model: with a plan that keeps all rules, with unchanged texts, and without any fault in an image.
 * The same question always gets the same answer, and one that isn't about one-click images gets none.
 */
export async function answerOneclick(question: Question): Promise<object | undefined> {
  const content = await contentFor(question);
  return content && completion(question.messages, content);
}

/** An answer with this content, as the model gives it. */
function completion(messages: SentMessage[], content: object): object {
  const text = JSON.stringify(content);
  const pictures = messages.flatMap(message => picturesOf(message)).length;
  const asked = messages.map(textOf).join('').length;
  const prompt_tokens = Math.ceil(asked * TOKENS.character) + pictures * TOKENS.picture;
  const completion_tokens = Math.ceil(text.length * TOKENS.character);
  return {
    choices: [{ index: 0, message: { role: 'assistant', content: text }, finish_reason: 'stop' }],
    usage: { prompt_tokens, completion_tokens, total_tokens: prompt_tokens + completion_tokens },
  };
}

export function textOf({ content }: SentMessage): string {
  if (typeof content === 'string') return content;
  return content.map(part => (part.type === 'text' ? part.text : '')).join('');
}

/** The pictures in a message, as data URLs. */
export function picturesOf({ content }: SentMessage): string[] {
  if (typeof content === 'string') return [];
  return content.flatMap(part => (part.type === 'image_url' ? [part.image_url.url] : []));
}

async function contentFor({ messages, settings, read }: Question): Promise<object | undefined> {
  const [, question] = messages;
  const work = oneclickText(messages, settings);
  if (!question || !work) return undefined;
  if (work === 'readings') return { lines: await read(question) };
  if (work === 'checks') {
    const seen = { reference_description: '商品照片', observed_description: '按画面说明制作的图片' };
    return { ...seen, passed: true, hard_issues: [], minor_issues: [] };
  }
  const asked = JSON.parse(textOf(question));
  // Beside a plan that is to be corrected, the product is a part of the question.
  if (work === 'plans') return planImages(asked.input ?? asked, settings.roles);
  const slots = (asked.slots as Record<string, unknown>[]).map(({ id, title, subtitle, labels }) => {
    return { id, title, subtitle, labels };
  });
  return { slots, slot_issues: [] };
}
